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
  /** Environment variables for the app's build script. */
  variables: Record<string, string>;
  startCommand: StartCommand;
  log: RunLog;
  signal: AbortSignal;
  limitMs?: number;
}

/**
 * The time limit for a build. Some builds never end, because they watch files for changes, and all other deployments
 * have to wait.
 */
const MAX_BUILD_MS = 30 * 60_000;

async function runUntilEnd(script: string, env: NodeJS.ProcessEnv, options: BuildOptions) {
  const { folder, startCommand, log, signal, limitMs = MAX_BUILD_MS } = options;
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
      `${script} did not finish within ${minutes} minutes. A build must not watch files or wait for input.`,
    );
  }
  const reason = findErrorReason(log.text.slice(begin))?.replaceAll(`${folder}/`, '');
  const ending = code === null ? 'was stopped' : `ended with exit code ${code}`;
  throw new Error(`${script} ${ending}${reason ? `: ${reason}` : '.'}`);
}

/** Installs a version's packages and builds it, if its files define commands for this. */
export async function buildVersion(options: BuildOptions): Promise<void> {
  const { prepare, install, build } = await readProjectCommands(getProjectFiles(options.folder));
  const programs = getProgramEnvironment(options.folder);
  if (prepare) await runUntilEnd(prepare, {}, options);
  // Runs without `NODE_ENV=production`, which would leave out packages that are needed for the build.
  if (install) await runUntilEnd(install, programs, options);
  const env = {
    ...options.variables,
    NODE_ENV: 'production',
    // Some build scripts install packages in another folder, and need the development dependencies there, too.
    NPM_CONFIG_INCLUDE: 'dev',
    ...programs,
  };
  if (build) await runUntilEnd(build, env, options);
}
