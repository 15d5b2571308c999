/**
 * Returns the environment that a git command needs to sign in to its remote. `gitArguments` contains the words after
 * "git".
 */
export type GitEnvironmentProvider = (
  gitArguments: readonly string[],
  cwd: string,
  gitPath: string,
) => Promise<NodeJS.ProcessEnv>;

const REMOTE_COMMANDS = ['fetch', 'push', 'pull', 'ls-remote'];

let currentProvider: GitEnvironmentProvider | null = null;

/**
 * Sets the function that provides the environment for commands that connect to a remote. The returned function removes
 * it again.
 */
export function registerGitEnvironmentProvider(provider: GitEnvironmentProvider): () => void {
  currentProvider = provider;
  return () => {
    if (currentProvider === provider) currentProvider = null;
  };
}

/**
 * Returns the default environment for a git command. It contains credentials only for commands that connect to a
 * remote.
 */
export const getEnvironmentForGitCommand: GitEnvironmentProvider = async (
  gitArguments,
  cwd,
  gitPath,
) =>
  currentProvider &&
  REMOTE_COMMANDS.includes(gitArguments[0] ?? '') &&
  !gitArguments.includes('--get-url')
    ? currentProvider(gitArguments, cwd, gitPath)
    : process.env;
