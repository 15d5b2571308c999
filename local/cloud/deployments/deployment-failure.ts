import { findErrorReason } from '../../../base/common/error-reason';
import { isDiskFullMessage } from '../../../base/common/full-disk';
import { messageOf } from '../../../base/common/message-of';
import { REASON_IN_LOG } from './failed-start-detector';
import { EMPTY_PAGE } from './first-page-check';
import { adviseOnMissingBuild, adviseOnMissingFile } from './missing-file';
import { adviseOnMissingValues } from './missing-values';
import { adviseOnNewerNode } from './newer-node-advice';

export const DISK_FULL = 'The disk is full. Free up some space, then publish again.';

/** The error message of shells for a missing program. */
const PROGRAM_NOT_FOUND = /([^\s:]+): (?:command )?not found$/gm;
/** An error of the TypeScript compiler, which neither another Node.js nor a missing value would fix. */
const TYPE_ERROR = /\berror TS\d+:/;
/** Matches errors that say only that a program has ended. Its output may contain the reason. */
const PROGRAM_ENDED = /\bended (?:with exit code|before it responded)|^The app crashed/;

interface FailedVersion {
  folder: string;
  log: string;
  /** The names of the variables that have a value. */
  given: readonly string[];
  /** The version that is live, if any. */
  live: { folder: string; log: string } | null;
}

/** Returns the name of the program that a command needed, but that isn't installed. */
function findMissingProgram(message: string, log: string): string | null {
  if (!/\bexit code 127\b/.test(message)) return null;
  return [...log.matchAll(PROGRAM_NOT_FOUND)].at(-1)?.[1] ?? null;
}

/** Advises the user to install a newer Node.js, unless the live version works although it would need the same one. */
async function adviseOnNodeVersion({ folder, log, live }: FailedVersion): Promise<string | null> {
  const needed = await adviseOnNewerNode(folder, log);
  return needed && live && (await adviseOnNewerNode(live.folder, live.log)) === needed
    ? null
    : needed;
}

/** Returns the error in the output of the last command. */
function findErrorOfLastCommand(folder: string, log: string): string | null {
  const lastCommandStart = `\n${log}`.lastIndexOf('\n$ ');
  const reason = lastCommandStart < 0 ? null : findErrorReason(log.slice(lastCommandStart));
  return reason && `${reason.replaceAll(`${folder}/`, '')}.`.replace(/(?<=[.!?])\.$/, '');
}

/** Explains to the user why a deployment failed, and what would help. */
export async function describeDeploymentFailure(
  error: unknown,
  failed: FailedVersion,
): Promise<string> {
  const { folder, log, given } = failed;
  const said = messageOf(error) || 'The publish stopped before it became live.';
  const reason = said.endsWith(REASON_IN_LOG) && findErrorOfLastCommand(folder, log);
  const message = reason ? said.replace(REASON_IN_LOG, () => reason) : said;
  const endOfLog = log.slice(-4096);
  if (isDiskFullMessage(message) || isDiskFullMessage(endOfLog)) return DISK_FULL;
  const program = findMissingProgram(message, endOfLog);
  if (program) return `${program} is not installed. Install it, then publish again.`;
  const isEmptyPage = message.startsWith(EMPTY_PAGE);
  if (!isEmptyPage && (!PROGRAM_ENDED.test(message) || TYPE_ERROR.test(message))) return message;
  const advice = isEmptyPage
    ? await adviseOnMissingValues(folder, message, given)
    : ((await adviseOnMissingBuild(folder, endOfLog)) ??
      (await adviseOnNodeVersion(failed)) ??
      (await adviseOnMissingFile(folder, endOfLog)) ??
      (await adviseOnMissingValues(folder, endOfLog, given)));
  return advice ? `${message.replace(/(?<![.!?])$/, '.')} ${advice}` : message;
}
