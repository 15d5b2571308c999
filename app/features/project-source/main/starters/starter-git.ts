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

/** Neither the user's settings nor the system's decide what a new project's first commit holds. */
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
  // Only a git that came with the application needs to be told where its own programs are.
  const ownPrograms = join(dirname(dirname(resolvedGitPath)), 'libexec', 'git-core');
  if (env.GIT_EXEC_PATH !== ownPrograms) delete env.GIT_EXEC_PATH;
  return env;
}

/** What git printed; a failure is one sentence for the user, with git's own words as its cause. */
export async function runStarterGit(args: readonly string[], folder: string): Promise<string> {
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
