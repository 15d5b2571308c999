import { devNull } from 'node:os';
import { dirname, join } from 'node:path';
import {
  isolatedFromInheritedRepository,
  resolvedGitPath,
  runGit,
} from '../../../../../base/node/git';

const TIMEOUT_MS = 120_000;
const MAX_OUTPUT_BYTES = 4 * 1024 * 1024;

const SETTINGS_OF_OTHERS = /^GIT_CONFIG(?:_(?:PARAMETERS|COUNT|(?:KEY|VALUE)_\d+))?$/;

export class StarterGitError extends Error {
  override readonly name = 'StarterGitError';

  constructor(cause: unknown) {
    super('Could not download or verify the selected project starter.', { cause });
  }
}

/**
 * Returns environment variables that make git ignore the configuration files of the user and the system. Otherwise,
 * these files could affect a new project's first commit.
 */
export function starterGitEnvironment(): NodeJS.ProcessEnv {
  const inherited = Object.entries(isolatedFromInheritedRepository()).filter(
    ([name]) => !SETTINGS_OF_OTHERS.test(name),
  );
  const env: NodeJS.ProcessEnv = {
    ...Object.fromEntries(inherited),
    GIT_TERMINAL_PROMPT: '0',
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: process.platform === 'win32' ? 'NUL' : devNull,
  };
  // Only the git that comes with the application needs `GIT_EXEC_PATH`, to find its own programs.
  const ownPrograms = join(dirname(dirname(resolvedGitPath)), 'libexec', 'git-core');
  if (env.GIT_EXEC_PATH !== ownPrograms) delete env.GIT_EXEC_PATH;
  return env;
}

/**
 * Runs git and returns its output. If it fails, the error has a message for the user, and git's own error as its cause.
 */
export async function runGitForStarterProject(
  args: readonly string[],
  folder: string,
): Promise<string> {
  try {
    return await runGit(args, folder, {
      env: starterGitEnvironment(),
      timeoutMs: TIMEOUT_MS,
      maxOutputBytes: MAX_OUTPUT_BYTES,
    });
  } catch (error) {
    throw new StarterGitError(error);
  }
}
