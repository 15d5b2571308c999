/** Returns the environment that a git command needs to sign in to its remote. `args` contains the words after "git". */
export type NetworkEnvironment = (
  args: readonly string[],
  cwd: string,
  gitPath: string,
) => Promise<NodeJS.ProcessEnv>;

const REMOTE_COMMANDS = ['fetch', 'push', 'pull', 'ls-remote'];

let currentProvider: NetworkEnvironment | null = null;

/**
 * Sets the function that provides the environment for commands that connect to a remote. The returned function removes
 * it again.
 */
export function setNetworkEnvironmentProvider(provider: NetworkEnvironment): () => void {
  currentProvider = provider;
  return () => {
    if (currentProvider === provider) currentProvider = null;
  };
}

/**
 * Returns the default environment for a git command. It contains credentials only for commands that connect to a
 * remote.
 */
export const getEnvironmentForGitCommand: NetworkEnvironment = async (args, cwd, gitPath) =>
  currentProvider && REMOTE_COMMANDS.includes(args[0] ?? '') && !args.includes('--get-url')
    ? currentProvider(args, cwd, gitPath)
    : process.env;
