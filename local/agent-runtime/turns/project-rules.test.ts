/*
 * Runs readProjectRules on real files in a fresh temporary folder for each case. The cases prepare
 * the path of AGENTS.md differently, and content that can't be used must give an empty string, not
 * an error.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { readProjectRules } from './project-rules';

let folder: string;
let path: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'rules-'));
  path = join(folder, 'project', 'AGENTS.md');
  await mkdir(join(folder, 'project'));
});
afterEach(() => rm(folder, { recursive: true }));

// In the very long case, “Use tabs. ” takes 10 of the 32,768 bytes that are kept. The other 32,758
// hold 16,379 two-byte letters, hence the lower bound of 16,000.
it.each([
  ['missing', async () => {}, /^$/],
  [
    'short',
    () => writeFile(path, 'Use tabs.\r\nNo semicolons.\n'),
    /^Use tabs\.\nNo semicolons\.$/,
  ],
  [
    'very long',
    () => writeFile(path, `Use tabs. ${'ü'.repeat(40_000)}`),
    /^Use tabs\. ü{16000,}\n\[The file/,
  ],
  ['a binary file', () => writeFile(path, Buffer.from([1, 0, 2])), /^$/],
  ['a folder', () => mkdir(path), /^$/],
  [
    'a link to a file outside the project',
    async () => {
      await writeFile(join(folder, 'secret'), 'secret');
      // The target is relative to the link's own folder, so it leads out of the project.
      await symlink('../secret', path);
    },
    /^$/,
  ],
])('returns the right project rules if AGENTS.md is %s', async (_, make, expected) => {
  await make();
  expect(await readProjectRules(join(folder, 'project'))).toMatch(expected);
});
