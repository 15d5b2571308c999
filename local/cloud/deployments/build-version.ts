import { findErrorInProgramOutput } from '../../../base/common/error-reason';
import {
  getEnvironmentForProjectScripts,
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
 * The time limit for a build. A build that watches files for changes never ends, and would block all other deployments.
 */
const MAX_BUILD_MS = 30 * 60_000;

/** Runs a command, and throws an error if it fails or takes too long. */
async function runUntilEnd(script: string, env: NodeJS.ProcessEnv, options: BuildOptions) {
  const { folder, startCommand, log, signal, limitMs = MAX_BUILD_MS } = options;
  signal.throwIfAborted();
  log.heading(script);
  const outputStart = log.text.length;
  const command = startCommand({ script, folder, env, onOutput: log.append });

  const stopCommand = () => void command.end();
  const timeLimit = AbortSignal.timeout(limitMs);
  signal.addEventListener('abort', stopCommand, { once: true });
  timeLimit.addEventListener('abort', stopCommand, { once: true });
  const exitCode = await command.ended;
  signal.removeEventListener('abort', stopCommand);
  timeLimit.removeEventListener('abort', stopCommand);

  log.endLine();
  signal.throwIfAborted();
  if (exitCode === 0) return;
  if (timeLimit.aborted) {
    const minutes = Math.round(limitMs / 60_000);
    throw new Error(
      `${script} did not finish within ${minutes} minutes. A build must not watch files or wait for input.`,
    );
  }
  const reason = findErrorInProgramOutput(log.text.slice(outputStart))?.replaceAll(
    `${folder}/`,
    '',
  );
  const ending = exitCode === null ? 'was stopped' : `ended with exit code ${exitCode}`;
  throw new Error(`${script} ${ending}${reason ? `: ${reason}` : '.'}`);
}

/** Installs a version's packages and builds it, if its files define commands for this. */
export async function buildAppVersion(options: BuildOptions): Promise<void> {
  const { prepare, install, build } = await readProjectCommands(getProjectFiles(options.folder));
  const programs = getEnvironmentForProjectScripts(options.folder);
  if (prepare) await runUntilEnd(prepare, {}, options);
  // Runs without `NODE_ENV=production`, which would leave out packages that are needed for the build.
  if (install) await runUntilEnd(install, programs, options);
  const env = {
    ...options.variables,
    NODE_ENV: 'production',
    // Installs development dependencies in all folders. Some build scripts install packages in another folder, and need
    // its development dependencies too.
    NPM_CONFIG_INCLUDE: 'dev',
    ...programs,
  };
  if (build) await runUntilEnd(build, env, options);
}
