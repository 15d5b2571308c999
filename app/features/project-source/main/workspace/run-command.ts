import {
  GitUnanswered,
  resolvedGitPath,
  returnOnGitError,
  runCommand,
  trimGitOutputButNotPaths,
} from '../../../../../base/node/git';

const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;

/**
 * Runs a command and returns its output. If the command fails, throws an error with the command's own message, in
 * English.
 */
export async function run(
  command: string,
  args: readonly string[],
  folder: string,
  timeoutMs?: number,
  env: NodeJS.ProcessEnv = process.env,
): Promise<string> {
  const result = await runCommand(command === 'git' ? resolvedGitPath : command, args, folder, {
    timeoutMs,
    maxBuffer: MAX_OUTPUT_BYTES,
    env,
    includeErrorMessage: true,
  });
  if (result.code !== 0) {
    const message = result.stderr.trim() || result.errorMessage;
    throw result.spawnError ? new GitUnanswered(message) : new Error(message);
  }
  return trimGitOutputButNotPaths(args, result.stdout);
}

/**
 * Returns null if a git command failed or printed nothing. Throws if the command was stopped, because the result is
 * unknown then.
 */
export const getOutputOrNull = (output: Promise<string>): Promise<string | null> =>
  output.then((text) => text || null, returnOnGitError(null));
