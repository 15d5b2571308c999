import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { CommandGuard } from '../../../base/node/command-guard';
import { endProcessTree } from '../../../base/node/process-tree';
import { versionEnvironment } from './version-environment';

interface VersionCommand {
  script: string;
  folder: string;
  env?: NodeJS.ProcessEnv;
  onOutput(text: string): void;
}

interface RunningCommand {
  /** The exit code, once the command and all that it started are gone; null after a signal. */
  ended: Promise<number | null>;
  end(): Promise<void>;
}

const MARK = 'VOSTREL_VERSION';
/** What was printed just before the end may still be on its way. */
const DRAIN_MS = 100;

/** Runs the commands of published versions. None outlives this process, however that ends. */
export function createVersionCommands() {
  const owner = randomUUID();
  const guard = new CommandGuard(`${MARK}=${owner}/`);

  return function start({ script, folder, env, onOutput }: VersionCommand): RunningCommand {
    const mark = `${owner}/${randomUUID()}`;
    const child = spawn('/bin/sh', ['-c', script], {
      cwd: folder,
      // A group of its own, so that all of it can be ended.
      detached: true,
      stdio: ['ignore', 'pipe', 'pipe'],
      env: { ...versionEnvironment(env ?? {}), [MARK]: mark },
    });
    const { pid } = child;
    if (pid) guard.begun(pid);
    /** False while something of it goes on, or nobody can tell. */
    const endAll = async (group: number): Promise<boolean> =>
      endProcessTree(group, `${MARK}=${mark}`).catch((error) => {
        console.error('[deployments] what a command has started could not be ended', error);
        return false;
      });
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', onOutput);
    }
    const ended = new Promise<number | null>((resolve) => {
      child.once('error', (error) => {
        onOutput(`${error.message}\n`);
        resolve(null);
      });
      child.once('exit', async (code) => {
        const closed = new Promise((done) => child.once('close', done));
        await Promise.race([closed, new Promise((done) => setTimeout(done, DRAIN_MS))]);
        if (pid && (await endAll(pid))) guard.ended(pid);
        child.stdout.destroy();
        child.stderr.destroy();
        resolve(code);
      });
    });
    return {
      ended,
      async end() {
        // Of one that has ended, the number may be another's.
        const isRunning = child.exitCode === null && child.signalCode === null;
        if (pid && isRunning) await endAll(pid);
        await ended;
      },
    };
  };
}

export type StartCommand = ReturnType<typeof createVersionCommands>;
