import { formatCommandLine } from '../../../../../../base/common/quote-for-shell';
import { isChatWorktree, listNewEnvFiles } from '../../../../../../base/node/git';
import { readGitHubOrigin } from '../../../../../../base/node/github-repository-name';
import { createIpcFailure, type IpcFailure } from '../../../../../shared/ipc-failure';
import {
  describeUserFilesInCommit,
  MAX_NAMES_IN_QUESTION,
  type UserFilesDecision,
  type UserFilesToConfirm,
} from '../../../contract/git-actions';
import { formatCommitSubjects, MAX_NAMED_COMMITS } from '../../publishing/commit-subjects';
import { hasExternalRemote } from '../../publishing/external-remotes';
import { decodeGitPath } from '../checkpoints/checkpoint-git';
import { filterFiles } from '../worktrees/file-versions';
import { isSubmodule } from '../worktrees/reset-submodule';
import {
  readFilesUserAgreedToCommit,
  recordFilesRemovedFromWorktree,
  recordFilesUserAgreedToCommit,
} from './carried-files';
import { readFilesNeverToCommit, saveListOfFilesNeverToCommit } from './chat-records';
import { getCommandToDropCommits } from './drop-removed-commits';
import { removeUserChangesFromWorktree } from './remove-user-files';
import { findUnpushedUserCommits, type UserCommit, type UserCommits } from './user-commits';
import {
  createPushedFileCheck,
  findFilesWithUserChanges,
  splitFileNameAndVersion,
  type UserFile,
} from './user-files';

/** Returns whether the checkout's commits could be pushed to a git host other than Vostrel Git. */
export type IsSentToExternalHost = (checkout: string) => Promise<boolean>;

type OwnFiles = ReadonlyMap<string, UserFile>;

const getLeftOutKey = ({ isAdded, origin }: UserFile): string =>
  isAdded ? splitFileNameAndVersion(origin)[0] : origin;

/**
 * Finds the user's own files that would be in the next commit without the user's consent. Returns two groups: files to
 * ask about, and files that the user has excluded from all chats.
 */
async function findUnsettled(checkout: string, isSent: IsSentToExternalHost, staged?: string[]) {
  const nothing: Record<'asked' | 'leftOut', OwnFiles> = { asked: new Map(), leftOut: new Map() };
  const userFiles = await findFilesWithUserChanges(checkout);
  if (userFiles.size === 0 || !(await isSent(checkout))) return nothing;
  const agreed = await readFilesUserAgreedToCommit(checkout);
  const secrets = await listNewEnvFiles(checkout);
  const isUndecided = (name: string, { origin }: UserFile) =>
    !agreed.has(origin) && !secrets.has(decodeGitPath(name));
  const undecidedFiles = await filterFiles(userFiles, isUndecided);
  if (undecidedFiles.size === 0) return nothing;
  const leftOutKeys = await readFilesNeverToCommit(checkout);
  const isOnHost = await createPushedFileCheck(checkout);
  const isLeftOut = (_: string, file: UserFile) =>
    !file.isReworked && leftOutKeys.has(getLeftOutKey(file));
  const leftOut = await filterFiles(undecidedFiles, isLeftOut);
  const isUnknown = (name: string, file: UserFile) => !leftOut.has(name) && !isOnHost(file, false);
  const asked = await filterFiles(undecidedFiles, isUnknown);
  const origins = new Set(Array.from(asked.values(), ({ origin }) => origin));
  const hasSubmodule = [...asked.values()].some(({ version }) => isSubmodule(version));
  // Ask the user again about files that they excluded earlier if the commit needs them, for example `.gitmodules`.
  const isNeeded = (name: string, { renamed = '' }: UserFile) =>
    origins.has(renamed) || agreed.has(renamed) || (hasSubmodule && name === '.gitmodules');
  const needed = await filterFiles(leftOut, isNeeded);
  const stagedNames = staged && new Set(staged);
  const isCommitted = (name: string) => !stagedNames || stagedNames.has(decodeGitPath(name));
  return {
    asked: await filterFiles(new Map([...asked, ...needed]), isCommitted),
    leftOut: await filterFiles(leftOut, (name) => !needed.has(name) && isCommitted(name)),
  };
}

/** Finds the user's own files that may only be committed if the user agrees. */
export async function findUserFilesNeedingCommitConsent(
  checkout: string,
  isSentToExternalHost: IsSentToExternalHost,
  stagedFileNames?: string[],
) {
  const { asked } = await findUnsettled(checkout, isSentToExternalHost, stagedFileNames);
  return new Map(Array.from(asked, ([name, file]) => [decodeGitPath(name), file]));
}

function formatNames(allNames: readonly string[], maximum = MAX_NAMED_COMMITS): string {
  const names = [...new Set(allNames)];
  const otherCount = names.length - maximum;
  const shown = names.slice(0, maximum).map(decodeGitPath).join(', ');
  return otherCount > 0 ? `${shown} and ${otherCount} more` : shown;
}

/** Removes the user's changes to the given files from a chat's worktree. Returns a message for the user, or null. */
async function leaveOut(checkout: string, neverCommitted: OwnFiles, others: OwnFiles = new Map()) {
  const files = new Map([...neverCommitted, ...others]);
  if (files.size === 0) return null;
  const backups = await removeUserChangesFromWorktree(checkout, files);
  const originNames = [...files.values()].map(({ origin }) => splitFileNameAndVersion(origin)[0]);
  await recordFilesRemovedFromWorktree(checkout, originNames);
  const sentences = backups.map(({ names, commit, isInSubmodule, isStaged }) => {
    const [first = ''] = names.map(decodeGitPath);
    const id = commit.slice(0, 10);
    const command = isInSubmodule ? ['-C', first, 'show', id] : ['show', `${id}:${first}`];
    return `Vostrel removed your ${isStaged ? 'staged' : 'uncommitted'} changes to ${formatNames(names)} from this chat, but kept a backup. To see it, run ${formatCommandLine(['git', ...command])}`;
  });
  const alwaysLeftOut = `As you chose earlier, Vostrel did not commit ${formatNames([...neverCommitted.keys()])}.`;
  return [...(neverCommitted.size > 0 ? [alwaysLeftOut] : []), ...sentences].join(' ');
}

/** Lists the files that the next commit leaves out, because the user has decided so for all chats. */
export const listFilesLeftOutOfCommit = async (checkout: string, isSent: IsSentToExternalHost) =>
  new Set([...(await findUnsettled(checkout, isSent)).leftOut.keys()].map(decodeGitPath));

/** Deletes a worktree's files that the user has excluded from commits. Returns a message for the user, or null. */
export async function deleteExcludedFilesFromWorktree(
  worktree: string,
  isSentToExternalHost: IsSentToExternalHost,
  stagedFileNames?: string[],
): Promise<string | null> {
  const { leftOut } = await findUnsettled(worktree, isSentToExternalHost, stagedFileNames);
  return leaveOut(worktree, leftOut);
}

interface ConsentOptions {
  isSent: IsSentToExternalHost;
  /** The files to commit, if not all changes are committed. */
  staged?: string[];
  /** Whether the user has agreed to push the commits that the last question named. */
  hasUserApprovedPush?: boolean;
  isPush?: boolean;
}

/** Stores the user's answer: to include the files in this chat's commits, or to leave them out of all chats. */
async function saveAnswer(checkout: string, files: readonly UserFile[], takesAlong: boolean) {
  if (files.length === 0) return;
  const origins = files.map(({ origin }) => origin);
  if (takesAlong) await recordFilesUserAgreedToCommit(checkout, origins);
  const leftOutKeys = new Set(await readFilesNeverToCommit(checkout));
  for (const key of files.map(getLeftOutKey)) {
    if (takesAlong) leftOutKeys.delete(key);
    else leftOutKeys.add(key);
  }
  await saveListOfFilesNeverToCommit(checkout, leftOutKeys);
}

/** Applies the user's decisions about files, or asks about undecided ones. The caller must hold the checkout's lock. */
export async function applyUserFilesDecisionOrAsk(
  checkout: string,
  userDecision: UserFilesDecision | undefined,
  { staged, isSent }: ConsentOptions,
): Promise<{ question: UserFilesToConfirm | null; note: string | null }> {
  const { asked, leftOut } = await findUnsettled(checkout, isSent, staged);
  const ownFiles = [...asked.keys()].map(decodeGitPath);
  const answeredNames = new Set(userDecision?.names);
  if (ownFiles.some((name) => !answeredNames.has(name))) {
    const reworked = await filterFiles(asked, (_, { isReworked }) => isReworked);
    const reworkedFiles = [...reworked.keys()].map(decodeGitPath);
    const question = { ownFiles, ...(reworkedFiles.length > 0 && { reworkedFiles }) };
    return { question, note: null };
  }
  const takesAlong = userDecision?.takesAlong === true;
  await saveAnswer(checkout, [...asked.values()], takesAlong);
  const note = await leaveOut(checkout, leftOut, takesAlong ? undefined : asked);
  return { question: null, note };
}

export function createCommitConsentFailure(filesNeedingConsent: UserFilesToConfirm) {
  const error = `${describeUserFilesInCommit(filesNeedingConsent)} Before committing, choose whether to include these files.`;
  return { ...createIpcFailure(error, 'OWN_FILES'), ...filesNeedingConsent };
}

/** The IDs of the commits that the user has agreed to push. */
const agreedCommits = new Set<string>();
export const rememberPushApproval = (...commitIds: string[]): void => {
  for (const id of commitIds) agreedCommits.add(id);
};

/** The IDs of the commits that the user was asked to push. */
const namedCommits = new Set<string>();

/** Returns a commit's subject. If a chat has created the commit, also names the user's own files in it. */
function describeCommit({ subject, files }: UserCommit): string {
  if (!files) return subject;
  const names = files.map(({ name }) => name);
  return `${subject} (with your changes to ${formatNames(names, MAX_NAMES_IN_QUESTION)})`;
}

/** Finds the user's own commits that need the user's consent to be pushed, and whether the user was already asked. */
export async function findUserCommitsNeedingPushConsent(
  checkout: string,
  isSentToExternalHost: IsSentToExternalHost,
  usesConfiguredRemote = false,
): Promise<UserCommits & { wasAsked: boolean }> {
  const userCommits = await findUnpushedUserCommits(checkout, usesConfiguredRemote, true);
  const agreed = await readFilesUserAgreedToCommit(checkout);
  const hasFiles = userCommits.commits.some(({ files }) => files);
  const isOnHost = hasFiles ? await createPushedFileCheck(checkout) : undefined;
  const needsConsent = (file: UserFile) => !agreed.has(file.origin) && !isOnHost?.(file, true);
  const unapproved = userCommits.commits.flatMap((commit) => {
    const files = commit.files?.filter(needsConsent);
    // `files` is only defined for the chat's commits. They need no approval if they contain none of the user's files.
    const isAgreed = files?.length === 0 || agreedCommits.has(commit.id);
    if (isAgreed && !commit.isRemoved) return [];
    const commitToConfirm = { ...commit, ...(files && { files }) };
    return [{ ...commitToConfirm, subject: describeCommit(commitToConfirm) }];
  });
  const commits = unapproved.length > 0 && (await isSentToExternalHost(checkout)) ? unapproved : [];
  const wasAsked = commits.every(({ id }) => namedCommits.has(id));
  for (const { id } of commits) namedCommits.add(id);
  return { ...userCommits, commits, wasAsked };
}

export function createFailureIfUserRemovedCommits(userCommits: UserCommits): IpcFailure | null {
  const { branch, commits, lastRemoved } = userCommits;
  const removed = commits.filter(({ isRemoved }) => isRemoved);
  if (removed.length === 0) return null;
  const source = branch ? `from your ${branch}` : 'from your project folder';
  const reason = `Nothing was pushed. You removed these commits ${source}, but this chat still has them: ${formatCommitSubjects(removed)}.`;
  // `lastRemoved` is only set if a rebase can drop the removed commits and keep all of the chat's work.
  if (lastRemoved) {
    const command = getCommandToDropCommits(branch, lastRemoved);
    const message = `${reason} To remove these commits from this chat’s branch, run ${command}`;
    return createIpcFailure(message, 'TAKEN_BACK');
  }
  const shown = removed.map(({ id }) => id.slice(0, 10)).join(' ');
  const instruction = `Ask the agent to revert only your own changes in these commits. To view the commits, run git show ${shown}`;
  return createIpcFailure(`${reason} ${instruction}`);
}

/** Checks whether the user's own commits prevent a push. Returns the reason, or null if they don't. */
export async function checkConsentToPushUserCommits(
  checkout: string,
  { isSent, hasUserApprovedPush, isPush }: ConsentOptions,
): Promise<IpcFailure | null> {
  const userCommits = await findUserCommitsNeedingPushConsent(checkout, isSent, isPush);
  const { branch, commits, isHostEmpty, otherRemote, wasAsked } = userCommits;
  const refusal = createFailureIfUserRemovedCommits(userCommits);
  if (refusal || commits.length === 0) return refusal;
  if (hasUserApprovedPush && wasAsked) {
    rememberPushApproval(...commits.map(({ id }) => id));
    const files = commits.flatMap((commit) => commit.files ?? []);
    await saveAnswer(checkout, files, true);
    return null;
  }
  const { repository } = await readGitHubOrigin(checkout);
  const origin = repository || !(await hasExternalRemote(checkout)) ? 'GitHub' : 'origin';
  const host = otherRemote ?? origin;
  const subjects = formatCommitSubjects(commits, MAX_NAMES_IN_QUESTION);
  // True if the agent created all of these commits: only its commits have `files`.
  if (commits.every(({ files }) => files)) {
    const message = `Nothing was pushed, because these commits by the agent include your own files: ${subjects}. To leave your files out, ask the agent to remove them from its commits.`;
    return createIpcFailure(message, 'OWN_COMMITS');
  }
  const commitsWithCount = commits.length === 1 ? 'a commit' : `${commits.length} commits`;
  const pushedWork = branch ? `your ${branch}` : 'your own work';
  const chatIntroduction = isHostEmpty
    ? `${host} has no commits of this project yet, so this would also push ${pushedWork}, with ${commitsWithCount}`
    : `This chat's branch has ${commitsWithCount} that you haven't pushed to ${host} yet`;
  const introduction = isChatWorktree(checkout)
    ? chatIntroduction
    : `Your branch ${branch} has ${commitsWithCount} not yet pushed to ${host}`;
  return createIpcFailure(`${introduction}: ${subjects}. Nothing was pushed.`, 'OWN_COMMITS');
}

/**
 * Throws an error if committing or pushing a chat's work requires the user's consent. Used for requests from other
 * devices, which can't ask for consent. Work in the project folder never requires consent.
 */
export async function assertCommitNeedsNoConsent(
  checkout: string,
  { isAlsoPushed, ...consentOptions }: ConsentOptions & { isAlsoPushed: boolean },
): Promise<void> {
  if (!isChatWorktree(checkout)) return;
  const pushRefusal =
    isAlsoPushed && (await checkConsentToPushUserCommits(checkout, consentOptions));
  const { question } = await applyUserFilesDecisionOrAsk(checkout, undefined, consentOptions);
  const refusal = question ? createCommitConsentFailure(question) : pushRefusal;
  if (refusal) throw new Error(refusal.error);
}
