/*
 * Writes a small app with one cookie setting into a temporary Git repository and checks whether
 * the advice names its file.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { getAdviceAboutHttpsOnlySessionCookies } from './lost-session-advice';

it.each([
  ['cookie: { secure: true }', true],
  ["cookie: { secure: process.env.NODE_ENV === 'production', maxAge: 9 }", true],
  ['sess.cookie.secure = true', true],
  ["cookie: { secure: 'auto' }", false],
  ['cookie: { secure: false }', false],
])(
  'for an app with the setting “%s”, a warning about session cookies that require HTTPS appears: %s',
  async (code, isLost) => {
    const folder = mkdtempSync(join(tmpdir(), 'sessions-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    writeFileSync(join(folder, 'app.js'), `const session = require('express-session');\n${code}`);
    // Has a secure setting but no express-session; the search wants both in one file and passes
    // over this one.
    writeFileSync(join(folder, 'mail.js'), 'const settings = { secure: true };');
    execFileSync('git', ['init', '--quiet'], { cwd: folder });
    // The search uses `git grep`, which looks at tracked files, so adding them is enough and no
    // commit is needed.
    execFileSync('git', ['add', '.'], { cwd: folder });
    expect((await getAdviceAboutHttpsOnlySessionCookies(folder))?.includes('app.js') ?? false).toBe(
      isLost,
    );
  },
);
