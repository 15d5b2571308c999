import { spawn } from 'node:child_process';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { build } from 'esbuild';
import { expect, it } from 'vitest';
import { removeFolder } from '../../../base/node/remove-folder-fixture';

it('starts again with its command line, without the link that opened it', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'relaunch-'));
  const program = join(folder, 'start.mjs');
  await build({
    stdin: {
      contents: `
        import { ChromiumApplication } from './application';
        const nothing = async () => {};
        const application = new ChromiumApplication({}, {
          prepare: nothing, makeWay: nothing,
        });
        console.log(process.argv.slice(2).join(' '));
        if (!process.env.IS_SECOND) application.relaunch();
        process.env.IS_SECOND = 'yes';
        application.exit(0);`,
      resolveDir: import.meta.dirname,
    },
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
  const { VOSTREL_RESTART_EXIT_CODE: _code, ...env } = process.env;
  const child = spawn(process.execPath, [program, '--flag', 'vostrel-dev://invite/a', '/a/b'], {
    stdio: ['ignore', 'pipe', 'inherit'],
    env,
  });
  // Both write to the one pipe, which closes with the second.
  expect(await text(child.stdout)).toBe('--flag vostrel-dev://invite/a /a/b\n--flag /a/b\n');
  await removeFolder(folder);
});
