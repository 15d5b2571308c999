import { type GitRunOptions, runGit as runImpatientGit } from './run-git';

const PATIENCE_MS = 100_000;

/** Git as a tool of the tests: on a busy machine it may take longer than users shall wait. */
export const runGit = (
  args: readonly string[],
  cwd: string,
  options?: GitRunOptions,
): Promise<string> => runImpatientGit(args, cwd, { timeoutMs: PATIENCE_MS, ...options });
