import { spawn } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import type { CommandGuard } from './command-guard';
import { endProcessTree } from './process-tree';

interface CommandGroupOptions {
  shell: string;
  folder: string;
  env: NodeJS.ProcessEnv;
  /** A variable of `env` that no other command has: by it its processes are known, wherever they went. */
  mark: string;
  guard: CommandGuard;
  /** Errors come with the output, where the script printed them. */
  isOnePipe?: boolean;
}

/** Pipes apart would be read in an order of their own. */
const IN_ONE_PIPE = 'exec "$0" -c "$1" 2>&1';

/** For output that something holds open which the command has left running. */
const PATIENCE_MS = 100;
/** Once that is ended, too, the last output has only to be read; a busy machine takes its time. */
const DRAIN_MS = 5000;

/** Runs a script with all that it starts, none of which outlives the script or this process. */
export function startCommandGroup(
  script: string,
  { shell, folder, env, mark, guard, isOnePipe = false }: CommandGroupOptions,
) {
  const child = spawn(shell, ['-c', ...(isOnePipe ? [IN_ONE_PIPE, shell, script] : [script])], {
    cwd: folder,
    // A group of its own, so that all of it can be ended.
    detached: true,
    stdio: ['ignore', 'pipe', 'pipe'],
    env,
  });
  const { pid } = child;
  if (pid) guard.begun(pid);

  /** False while something of it goes on, or nobody can tell. */
  const endAll = async (group: number): Promise<boolean> =>
    endProcessTree(group, mark).catch((error) => {
      console.error('[commands] what a command has started could not be ended', error);
      return false;
    });

  const ended = new Promise<number | null>((resolve) => {
    child.once('error', () => resolve(null));
    child.once('exit', async (code) => {
      const closed = new Promise((done) => child.once('close', done));
      await Promise.race([closed, wait(PATIENCE_MS)]);
      const isOver = pid !== undefined && (await endAll(pid));
      if (pid && isOver) guard.ended(pid);
      if (isOver) await Promise.race([closed, wait(DRAIN_MS, undefined, { ref: false })]);
      child.stdout.destroy();
      child.stderr.destroy();
      resolve(code);
    });
  });

  return {
    child,
    /** The exit code, once all of it is gone and its output is there; null after a signal. */
    ended,
    async end(): Promise<void> {
      // Of one that has ended, the number may be another's.
      const isRunning = child.exitCode === null && child.signalCode === null;
      if (pid && isRunning) await endAll(pid);
      await ended;
    },
  };
}
