import { findErrorReason } from '../../../base/common/error-reason';
import {
  getProgramEnvironment,
  readProjectCommands,
} from '../../../base/node/project/project-commands';
import { getProjectFiles } from '../../../base/node/project/project-files';
import type { RunLog } from './run-log';
import type { StartCommand } from './version-commands';

interface BuildOptions {
  folder: string;
  /** What the app's own build may read. */
  variables: Record<string, string>;
  startCommand: StartCommand;
  log: RunLog;
  signal: AbortSignal;
  limitMs?: number;
}

/** Some builds watch the files for changes; every other publish waits meanwhile. */
const LIMIT_MS = 30 * 60_000;

async function runToItsEnd(script: string, env: NodeJS.ProcessEnv, options: BuildOptions) {
  const { folder, startCommand, log, signal, limitMs = LIMIT_MS } = options;
  signal.throwIfAborted();
  log.heading(script);
  const begin = log.text.length;
  const command = startCommand({ script, folder, env, onOutput: log.append });
  const cancel = () => void command.end();
  signal.addEventListener('abort', cancel, { once: true });
  const limit = AbortSignal.timeout(limitMs);
  limit.addEventListener('abort', cancel, { once: true });
  const code = await command.ended;
  log.endLine();
  signal.removeEventListener('abort', cancel);
  limit.removeEventListener('abort', cancel);
  signal.throwIfAborted();
  if (code === 0) return;
  if (limit.aborted) {
    const minutes = Math.round(limitMs / 60_000);
    throw new Error(
      `${script} did not end within ${minutes} minutes. A build has to end by itself.`,
    );
  }
  const reason = findErrorReason(log.text.slice(begin))?.replaceAll(`${folder}/`, '');
  const ending = code === null ? 'was ended' : `ended with exit code ${code}`;
  throw new Error(`${script} ${ending}${reason ? `: ${reason}` : '.'}`);
}

/** Installs a version's packages and builds it, as far as its own files ask for that. */
export async function buildVersion(options: BuildOptions): Promise<void> {
  const { prepare, install, build } = await readProjectCommands(getProjectFiles(options.folder));
  const programs = getProgramEnvironment(options.folder);
  if (prepare) await runToItsEnd(prepare, {}, options);
  // Production would leave out the packages that build it.
  if (install) await runToItsEnd(install, programs, options);
  const env = {
    ...options.variables,
    NODE_ENV: 'production',
    // Some builds install the packages of a folder of their own.
    NPM_CONFIG_INCLUDE: 'dev',
    ...programs,
  };
  if (build) await runToItsEnd(build, env, options);
}
