/*
 * Lets a real program start two commands and kill itself, then checks that the command it never
 * registered ends too.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { build } from 'esbuild';
import { expect, it, vi } from 'vitest';
import { isAlive } from '../../tests/find-processes';
import { removeFolderWithRetries } from './remove-folder-fixture';

// The unregistered command belongs to no group that the guard knows, so it can only be found by
// its environment variable, which the guard looks up in `/proc`.
it.runIf(process.platform === 'linux')(
  'CommandGuard ends all commands that a process has started if the process is killed',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'command-guard-'));
    const program = join(folder, 'program.mjs');
    await build({
      stdin: {
        contents: `
        import { spawn } from 'node:child_process';
        import { CommandGuard } from './command-guard';
        const guard = new CommandGuard();
        const start = () => spawn('sleep', ['1000'], {
          detached: true, stdio: 'ignore', env: { ...process.env, ...guard.environment },
        }).pid;
        guard.begun(start());
        process.stdout.write(String(start()), () => process.kill(process.pid, 'SIGKILL'));`,
        resolveDir: import.meta.dirname,
      },
      outfile: program,
      bundle: true,
      platform: 'node',
      format: 'esm',
    });
    const child = spawn(process.execPath, [program], { stdio: ['ignore', 'pipe', 'inherit'] });
    // Listens before the output is read, because `exit` could otherwise fire unnoticed and the
    // test would hang.
    const ended = once(child, 'exit');
    const pid = Number(await text(child.stdout));
    await ended;
    // Empty output would become 0, so this fails if the program broke before it printed a process
    // ID.
    expect(pid).toBeGreaterThan(0);
    // The guard works in a separate process after the program's death, so the result has to be
    // polled.
    await vi.waitFor(() => expect(isAlive(pid)).toBe(false));
    await removeFolderWithRetries(folder);
  },
);
