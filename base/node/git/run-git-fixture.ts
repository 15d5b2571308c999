import { type GitRunOptions, runGit as runImpatientGit } from './run-git';

const PATIENCE_MS = 100_000;

/** Runs git for a test. The time limit is longer than in the application, because the machine may be busy. */
export const runGit = (
  args: readonly string[],
  cwd: string,
  options?: GitRunOptions,
): Promise<string> => runImpatientGit(args, cwd, { timeoutMs: PATIENCE_MS, ...options });
