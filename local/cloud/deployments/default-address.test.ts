import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { adviseToReplaceLocalhostAddress } from './default-address';

const LISTEN = 'app.listen(Number(process.env.PORT ?? 3000));';

it.each([
  ["process.env.BASE_URL ?? 'http://localhost:3000'", {}, 'BASE_URL'],
  ['process.env["SITE_URL"] || "http://localhost:3000/"', {}, 'SITE_URL'],
  ["process.env.BASE_URL ?? 'http://localhost:3000'", { BASE_URL: 'http://links.localhost' }, null],
  ["process.env.MODEL_URL ?? 'http://localhost:11434'", {}, null],
])(
  'for the code %s and the variables %o, the user is advised to set this variable: %s',
  async (code, variables, name) => {
    const folder = mkdtempSync(join(tmpdir(), 'address-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    writeFileSync(join(folder, 'server.ts'), `const address = ${code};\n${LISTEN}`);
    writeFileSync(
      join(folder, 'playwright.config.ts'),
      "export default { baseURL: process.env.TEST_URL ?? 'http://localhost:3000' };",
    );
    execFileSync('git', ['init', '--quiet'], { cwd: folder });
    execFileSync('git', ['add', '.'], { cwd: folder });
    const advice = await adviseToReplaceLocalhostAddress(
      folder,
      variables,
      'http://links.localhost:21234',
    );
    if (name === null) expect(advice).toBeNull();
    else
      expect(advice).toContain(
        `Add the variable ${name} with the value http://links.localhost:21234`,
      );
  },
);
