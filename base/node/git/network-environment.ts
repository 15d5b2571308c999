/** Signs a git command in where it goes; `args` are the words after "git". */
export type NetworkEnvironment = (
  args: readonly string[],
  cwd: string,
  gitPath: string,
) => Promise<NodeJS.ProcessEnv>;

const REACHES_OUT = ['fetch', 'push', 'pull', 'ls-remote'];

let installed: NetworkEnvironment | null = null;

/** Answers what takes it away again. */
export function installNetworkEnvironment(next: NetworkEnvironment): () => void {
  installed = next;
  return () => {
    if (installed === next) installed = null;
  };
}

/** What a command finds that names no environment; all but a few never leave this computer. */
export const environmentFor: NetworkEnvironment = async (args, cwd, gitPath) =>
  installed && REACHES_OUT.includes(args[0] ?? '') && !args.includes('--get-url')
    ? installed(args, cwd, gitPath)
    : process.env;
