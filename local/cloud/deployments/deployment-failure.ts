import { findErrorInProgramOutput } from '../../../base/common/error-reason';
import { isDiskFullMessage } from '../../../base/common/full-disk';
import { getErrorMessage } from '../../../base/common/message-of';
import { REASON_IN_LOG } from './failed-start-detector';
import { EMPTY_PAGE } from './first-page-check';
import { adviseOnMissingBuild, adviseOnMissingFileError } from './missing-file';
import { suggestMissingEnvironmentVariables } from './missing-values';
import { getAdviceToInstallNewerNode } from './newer-node-advice';

export const DISK_FULL = 'The disk is full. Free up some space, then publish again.';

/** Matches the error message with which shells report a missing program. */
const PROGRAM_NOT_FOUND = /([^\s:]+): (?:command )?not found$/gm;
/** Matches errors of the TypeScript compiler. Neither a newer Node.js nor an environment variable would fix them. */
const TYPE_ERROR = /\berror TS\d+:/;
/** Matches errors that say only that a program has ended. Its output may contain the reason. */
const PROGRAM_ENDED = /\bended (?:with exit code|before it responded)|^The app crashed/;

interface FailedVersion {
  folder: string;
  log: string;
  /** The names of the environment variables for which the user has entered a value. */
  given: readonly string[];
  /** The version that is live, if any. */
  live: { folder: string; log: string } | null;
}

/** Returns the name of the program that a command needed, but that isn't installed. */
function findMissingProgram(message: string, log: string): string | null {
  if (!/\bexit code 127\b/.test(message)) return null;
  return [...log.matchAll(PROGRAM_NOT_FOUND)].at(-1)?.[1] ?? null;
}

/**
 * Advises the user to install a newer Node.js, unless the live version of the app has the same requirement and works
 * anyway.
 */
async function adviseOnNodeVersion({ folder, log, live }: FailedVersion): Promise<string | null> {
  const advice = await getAdviceToInstallNewerNode(folder, log);
  if (!advice || !live) return advice;
  const adviceForLiveVersion = await getAdviceToInstallNewerNode(live.folder, live.log);
  return advice === adviceForLiveVersion ? null : advice;
}

/** Adds a period at the end of a sentence, unless it already ends with a punctuation mark. */
const endSentence = (text: string) => text.replace(/(?<![.!?])$/, '.');

/** Returns the error in the output of the last command. */
function findErrorOfLastCommand(folder: string, log: string): string | null {
  const lastCommandStart = `\n${log}`.lastIndexOf('\n$ ');
  if (lastCommandStart < 0) return null;
  const reason = findErrorInProgramOutput(log.slice(lastCommandStart));
  return reason && endSentence(reason.replaceAll(`${folder}/`, ''));
}

function includeErrorFromLog(message: string, folder: string, log: string): string {
  if (!message.endsWith(REASON_IN_LOG)) return message;
  const reason = findErrorOfLastCommand(folder, log);
  return reason ? message.replace(REASON_IN_LOG, () => reason) : message;
}

/** Returns advice on how to fix a failed deployment, or null if the cause is unknown. */
async function findAdvice(
  message: string,
  endOfLog: string,
  failed: FailedVersion,
): Promise<string | null> {
  const { folder, given: definedNames } = failed;
  if (message.startsWith(EMPTY_PAGE))
    return suggestMissingEnvironmentVariables(folder, message, definedNames);
  // The functions below search the log for problems such as a missing environment variable. This is useless if no
  // program has failed. It is also useless for type errors, because they are mistakes in the app's code.
  const mayLogContainReason = PROGRAM_ENDED.test(message) && !TYPE_ERROR.test(message);
  if (!mayLogContainReason) return null;
  return (
    (await adviseOnMissingBuild(folder, endOfLog)) ??
    (await adviseOnNodeVersion(failed)) ??
    (await adviseOnMissingFileError(folder, endOfLog)) ??
    (await suggestMissingEnvironmentVariables(folder, endOfLog, definedNames))
  );
}

/** Explains to the user why a deployment failed, and what would help. */
export async function describeDeploymentFailure(
  error: unknown,
  failedVersion: FailedVersion,
): Promise<string> {
  const { folder, log } = failedVersion;
  const errorMessage = getErrorMessage(error) || 'The publish stopped before it became live.';
  const message = includeErrorFromLog(errorMessage, folder, log);
  const endOfLog = log.slice(-4096);
  if (isDiskFullMessage(message) || isDiskFullMessage(endOfLog)) return DISK_FULL;

  const missingProgram = findMissingProgram(message, endOfLog);
  if (missingProgram) return `${missingProgram} is not installed. Install it, then publish again.`;

  const advice = await findAdvice(message, endOfLog, failedVersion);
  return advice ? `${endSentence(message)} ${advice}` : message;
}
