/*
 * Runs `ChromiumApplication` in separate Node.js processes, because it ends its own process and
 * starts a new one. `write` bundles a few statements into a program in a temporary folder, and the
 * tests compare what this program prints and its exit code.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { build } from 'esbuild';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';

let folder: string;
let program: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'relaunch-'));
  program = join(folder, 'start.mjs');
});
afterEach(() => removeFolderWithRetries(folder));

/**
 * `resolveDir` lets the program import `./application` although its code comes from a string. The
 * failure message counts as read after 200 ms, which leaves time to quit before that.
 */
const write = (contents: string) =>
  build({
    stdin: {
      contents: `
        import { setTimeout as delay } from 'node:timers/promises';
        import { ChromiumApplication } from './application';
        const nothing = async () => {};
        const showFailure = async (reason) => {
          await delay(200);
          console.log('read: ' + reason);
        };
        const application = new ChromiumApplication({}, {
          prepare: nothing, markAsEnding: nothing, showFailure,
        });
        ${contents}`,
      resolveDir: import.meta.dirname,
    },
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });

it('a restarted application has the same command-line arguments, except for the link that opened it', async () => {
  // The new process is spawned when the first one exits, so it inherits `IS_SECOND` although that
  // is set after `relaunch()`. Without it, the restarts would not end.
  await write(`
    console.log(process.argv.slice(2).join(' '));
    if (!process.env.IS_SECOND) application.relaunch();
    process.env.IS_SECOND = 'yes';
    application.exit(0);`);
  // With this variable, `relaunch` would set an exit code for the start script instead of spawning
  // a process.
  const { VOSTREL_RESTART_EXIT_CODE: _code, ...env } = process.env;
  const child = spawn(process.execPath, [program, '--flag', 'vostrel-dev://invite/a', '/a/b'], {
    stdio: ['ignore', 'pipe', 'inherit'],
    env,
  });
  // The second process inherits the output pipe, so the text ends when both have exited.
  expect(await text(child.stdout)).toBe('--flag vostrel-dev://invite/a /a/b\n--flag /a/b\n');
});

it("an application that can't start exits after it has shown the reason, or immediately if `quit` is called", async () => {
  const run = async (more: string) => {
    await write(`application.fail('ENOSPC: no space left on device'); ${more}`);
    const child = spawn(process.execPath, [program], { stdio: ['ignore', 'pipe', 'ignore'] });
    // Listens before the output is read, since the exit event could otherwise be missed.
    const ended = once(child, 'exit');
    return [await text(child.stdout), (await ended)[0]];
  };
  const read = 'read: The disk is full. Free up some space, then try again.\n';
  // `fail` has already begun to exit with 1, so the later `exit(0)` changes nothing and the
  // message is still awaited.
  expect(await run('application.exit(0);')).toEqual([read, 1]);
  expect(await run('application.quit();')).toEqual(['', 1]);
});
