import {
  GitUnanswered,
  resolvedGitPath,
  returnOnGitError,
  runCommand,
  trimGitOutput,
} from '../../../../../base/node/git';

const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;

/**
 * Returns the output of a command. Throws an error with the command's own message, which is in English, if it fails.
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
    const Failure = result.spawnError ? GitUnanswered : Error;
    throw new Failure(result.stderr.trim() || result.errorMessage);
  }
  return trimGitOutput(args, result.stdout);
}

/**
 * Returns null if the command failed or printed nothing. Throws if it was stopped, because its result is unknown then.
 */
export const textOrNull = (answer: Promise<string>): Promise<string | null> =>
  answer.then((text) => text || null, returnOnGitError(null));
