import { findErrorReason } from '../../../base/common/error-reason';
import { isDiskFullMessage } from '../../../base/common/full-disk';
import { messageOf } from '../../../base/common/message-of';
import { EMPTY_PAGE } from './first-page-check';
import { REASON_IN_LOG } from './failed-start-detector';
import { adviseOnMissingBuild, adviseOnMissingFile } from './missing-file';
import { adviseOnMissingValues } from './missing-values';
import { adviseOnNewerNode } from './newer-node-advice';

export const DISK_FULL = 'The disk is full. Make room, then publish again.';

/** As shells say it. */
const NO_PROGRAM = /([^\s:]+): (?:command )?not found$/gm;
/** As TypeScript says it: neither another Node.js nor a value would help. */
const FAULT_IN_CODE = /\berror TS\d+:/;
/** Its own last words may say more. */
const PROGRAM_ENDED = /\bended (?:with exit code|before it answered)|^The app crashed/;

interface FailedVersion {
  folder: string;
  log: string;
  /** Variables that have a value. */
  given: readonly string[];
  /** The version that is live. */
  live: { folder: string; log: string } | null;
}

/** Of a command that ended because the computer lacks a program. */
function missingProgram(message: string, log: string): string | null {
  if (!/\bexit code 127\b/.test(message)) return null;
  return [...log.matchAll(NO_PROGRAM)].at(-1)?.[1] ?? null;
}

/** Nothing where the live version asks for the same: it works without. */
async function missingNode({ folder, log, live }: FailedVersion): Promise<string | null> {
  const needed = await adviseOnNewerNode(folder, log);
  return needed && live && (await adviseOnNewerNode(live.folder, live.log)) === needed ? null : needed;
}

/** Of the last command that was run, as its own words say it. */
function reasonOfEnd(folder: string, log: string): string | null {
  const begin = `\n${log}`.lastIndexOf('\n$ ');
  const reason = begin < 0 ? null : findErrorReason(log.slice(begin));
  return reason && `${reason.replaceAll(`${folder}/`, '')}.`.replace(/(?<=[.!?])\.$/, '');
}

/** Why a run failed, for the user, and what would help. */
export async function describeDeploymentFailure(error: unknown, failed: FailedVersion): Promise<string> {
  const { folder, log, given } = failed;
  const said = messageOf(error) || 'The publish stopped before it became live.';
  const reason = said.endsWith(REASON_IN_LOG) && reasonOfEnd(folder, log);
  const message = reason ? said.replace(REASON_IN_LOG, () => reason) : said;
  const end = log.slice(-4096);
  if (isDiskFullMessage(message) || isDiskFullMessage(end)) return DISK_FULL;
  const program = missingProgram(message, end);
  if (program) return `${program} is not installed. Install it, then publish again.`;
  const isEmptyPage = message.startsWith(EMPTY_PAGE);
  if (!isEmptyPage && (!PROGRAM_ENDED.test(message) || FAULT_IN_CODE.test(message))) return message;
  const advice = isEmptyPage
    ? await adviseOnMissingValues(folder, message, given)
    : ((await adviseOnMissingBuild(folder, end)) ??
      (await missingNode(failed)) ??
      (await adviseOnMissingFile(folder, end)) ??
      (await adviseOnMissingValues(folder, end, given)));
  return advice ? `${message.replace(/(?<![.!?])$/, '.')} ${advice}` : message;
}
