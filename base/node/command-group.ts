import { spawn } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import type { CommandGuard } from './command-guard';
import { endProcessTree } from './process-tree';

interface ScriptProcessOptions {
  shell: string;
  folder: string;
  env: NodeJS.ProcessEnv;
  /**
   * An environment variable ("NAME=value") in `env` that no other command has. It identifies the command's processes
   * even if they have left its process group.
   */
  processMarkerVariable: string;
  crashCleanup: CommandGuard;
  /** How long the command's processes may take to end after SIGTERM. After that, they are killed. */
  gracePeriodMs?: number;
  /**
   * Whether errors and normal output share one pipe, so that they stay in the order in which the script printed them.
   */
  combinesStdoutAndStderr?: boolean;
}

/** Runs the script with its errors redirected to its output. With separate pipes, their order would be lost. */
const IN_ONE_PIPE = 'exec "$0" -c "$1" 2>&1';

/**
 * How long to wait for the end of the output after the script has ended. Background processes of the script may keep
 * the output open.
 */
const OUTPUT_END_MS = 100;
/**
 * How long to wait for the remaining output after all processes of the command have been ended. On a busy computer,
 * reading the output may take a while.
 */
const REMAINING_OUTPUT_MS = 5000;

/** Runs a script. All processes that it starts are ended when the script ends, or when this process does. */
export function startScriptWithProcessCleanup(
  script: string,
  {
    shell,
    folder,
    env,
    processMarkerVariable,
    crashCleanup,
    gracePeriodMs,
    combinesStdoutAndStderr = false,
  }: ScriptProcessOptions,
) {
  const child = spawn(
    shell,
    ['-c', ...(combinesStdoutAndStderr ? [IN_ONE_PIPE, shell, script] : [script])],
    {
      cwd: folder,
      // Gives the script its own process group, so that it can be ended with the processes that it has started.
      detached: true,
      stdio: ['ignore', 'pipe', 'pipe'],
      env,
    },
  );
  const { pid } = child;
  if (pid) crashCleanup.begun(pid);

  /** Ends all processes of the command. Returns false if some may still be running. */
  const endAll = async (group: number): Promise<boolean> =>
    endProcessTree(group, processMarkerVariable, gracePeriodMs).catch((error) => {
      console.error('[commands] what a command has started could not be ended', error);
      return false;
    });

  const ended = new Promise<number | null>((resolve) => {
    child.once('error', () => resolve(null));
    child.once('exit', async (code) => {
      const closed = new Promise((resolve) => child.once('close', resolve));
      await Promise.race([closed, wait(OUTPUT_END_MS)]);
      const isOver = pid !== undefined && (await endAll(pid));
      if (pid && isOver) crashCleanup.ended(pid);
      if (isOver)
        await Promise.race([closed, wait(REMAINING_OUTPUT_MS, undefined, { ref: false })]);
      child.stdout.destroy();
      child.stderr.destroy();
      resolve(code);
    });
  });

  return {
    child,
    /**
     * Resolves once all processes of the command have ended and its output has been read. The result is the exit
     * code, or null if the script was ended by a signal or couldn't start.
     */
    ended,
    async end(): Promise<void> {
      // Does nothing after the script has ended, because its process ID may belong to another process by then.
      const isRunning = child.exitCode === null && child.signalCode === null;
      if (pid && isRunning) await endAll(pid);
      await ended;
    },
  };
}
