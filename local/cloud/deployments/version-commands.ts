import { randomUUID } from 'node:crypto';
import { startScriptWithProcessCleanup } from '../../../base/node/command-group';
import { CommandGuard } from '../../../base/node/command-guard';
import { createPublishedAppEnvironment } from './version-environment';

export type OnOutput = (text: string, stream?: 'stdout' | 'stderr') => void;

interface VersionCommand {
  script: string;
  folder: string;
  env?: NodeJS.ProcessEnv;
  onOutput: OnOutput;
}

const ID_VARIABLE = 'VOSTREL_VERSION';
/**
 * How long an app may take to save its data and release its locks before it is killed. Must be shorter than the time
 * limit for closing the service, which is five seconds.
 */
const GRACE_PERIOD_MS = 3000;

/**
 * Returns a function that runs commands of published versions. All these commands end with this process, even if it
 * crashes.
 */
export function createCommandRunnerForPublishedApps() {
  const owner = randomUUID();
  const guard = new CommandGuard(`${ID_VARIABLE}=${owner}/`);

  return function start({ script, folder, env, onOutput }: VersionCommand) {
    const id = `${owner}/${randomUUID()}`;
    const { child, ended, end } = startScriptWithProcessCleanup(script, {
      shell: '/bin/sh',
      folder,
      crashCleanup: guard,
      gracePeriodMs: GRACE_PERIOD_MS,
      processMarkerVariable: `${ID_VARIABLE}=${id}`,
      env: {
        ...createPublishedAppEnvironment(env ?? {}),
        [ID_VARIABLE]: id,
        VOSTREL_APP_FOLDER: folder,
      },
    });
    child.once('error', (error) => onOutput(`${error.message}\n`));
    for (const name of ['stdout', 'stderr'] as const) {
      child[name].setEncoding('utf8').on('data', (text: string) => onOutput(text, name));
    }
    return { pid: child.pid, ended, end };
  };
}

export type StartCommand = ReturnType<typeof createCommandRunnerForPublishedApps>;
