import { commandLine } from '../../../../../../base/common/quote-for-shell';
import { isChatWorktree, listNewEnvFiles } from '../../../../../../base/node/git';
import { readGitHubOrigin } from '../../../../../../base/node/github-repository-name';
import { createIpcFailure, type IpcFailure } from '../../../../../shared/ipc-failure';
import type { OwnFilesAnswer, OwnFilesQuestion } from '../../../contract/git-actions';
import { MOST_NAMED, nameCommits } from '../../publishing/name-commits';
import { hasOtherHost } from '../../publishing/other-host';
import { readablePath } from '../checkpoints/checkpoint-git';
import { filterFiles } from '../worktrees/file-versions';
import { isSubmodule } from '../worktrees/submodule-at-commit';
import { noteAgreed, noteLeftOut, readAgreed } from './carried-files';
import { readLeftOut, writeLeftOut } from './chat-notes';
import { rebaseWithout } from './go-on-without';
import { removeOwnFiles } from './leave-out';
import { findOwnCommits, type OwnCommit, type OwnCommits } from './own-commits';
import { findOwnFiles, findSentFiles, type OwnFile, partsOfOrigin } from './own-files';

/** Returns whether commits of the checkout can get to a git host other than Vostrel Git. */
export type IsSent = (checkout: string) => Promise<boolean>;

type OwnFiles = ReadonlyMap<string, OwnFile>;

/** Returns the key for storing “Leave out”. For a committed file, it changes if the user edits the file again. */
const getLeftOutKey = ({ isAdded, origin }: OwnFile): string =>
  isAdded ? partsOfOrigin(origin)[0] : origin;

/**
 * Finds the user's own files that the next commit would contain, without those that the user has agreed to include.
 * Returns the files to ask about, and those that the user has decided to leave out of all chats.
 */
async function findUnsettled(checkout: string, isSent: IsSent, staged?: readonly string[]) {
  const none: OwnFiles = new Map();
  const nothing = { asked: none, leftOut: none };
  const own = await findOwnFiles(checkout);
  if (own.size === 0 || !(await isSent(checkout))) return nothing;
  const agreed = await readAgreed(checkout);
  const secrets = await listNewEnvFiles(checkout);
  const isOpen = (name: string, { origin }: OwnFile) =>
    !agreed.has(origin) && !secrets.has(readablePath(name));
  const open = await filterFiles(own, isOpen);
  if (open.size === 0) return nothing;
  const keys = await readLeftOut(checkout);
  const isOnHost = await findSentFiles(checkout);
  const isLeftOut = (_: string, file: OwnFile) => !file.isReworked && keys.has(getLeftOutKey(file));
  const leftOut = await filterFiles(open, isLeftOut);
  const isUnknown = (name: string, file: OwnFile) => !leftOut.has(name) && !isOnHost(file, false);
  const asked = await filterFiles(open, isUnknown);
  // Both names of a renamed file belong together: others would otherwise get the file twice, or not at all. A submodule
  // can't be committed without its entry in .gitmodules.
  const origins = new Set(Array.from(asked.values(), ({ origin }) => origin));
  const hasSubmodule = [...asked.values()].some(({ version }) => isSubmodule(version));
  const isNeeded = (name: string, { renamed = '' }: OwnFile) =>
    origins.has(renamed) || agreed.has(renamed) || (hasSubmodule && name === '.gitmodules');
  const needed = await filterFiles(leftOut, isNeeded);
  const stagedNames = staged && new Set(staged);
  const isCommitted = (name: string) => !stagedNames || stagedNames.has(readablePath(name));
  return {
    asked: await filterFiles(new Map([...asked, ...needed]), isCommitted),
    leftOut: await filterFiles(leftOut, (name) => !needed.has(name) && isCommitted(name)),
  };
}

/** Finds the user's own files that may only be committed if the user agrees. */
export async function listUnaskedFiles(checkout: string, isSent: IsSent, staged?: string[]) {
  const { asked } = await findUnsettled(checkout, isSent, staged);
  return new Map(Array.from(asked, ([name, file]) => [readablePath(name), file]));
}

function formatNames(names: readonly string[]): string {
  const otherCount = names.length - MOST_NAMED;
  const shown = names.slice(0, MOST_NAMED).map(readablePath).join(', ');
  return otherCount > 0 ? `${shown} and ${otherCount} more` : shown;
}

/** Removes the user's own files from a chat's worktree. Returns a message for the user, or null if there are none. */
async function leaveOut(checkout: string, always: OwnFiles, others: OwnFiles = new Map()) {
  const files = new Map([...always, ...others]);
  if (files.size === 0) return null;
  const kept = await removeOwnFiles(checkout, files);
  const originalNames = Array.from(files.values(), ({ origin }) => partsOfOrigin(origin)[0]);
  await noteLeftOut(checkout, originalNames);
  const sentences = kept.map(({ names, commit, isInSubmodule, isStaged }) => {
    const [first = ''] = names.map(readablePath);
    const id = commit.slice(0, 10);
    const command = isInSubmodule ? ['-C', first, 'show', id] : ['show', `${id}:${first}`];
    return `Your project folder doesn't have the same ${formatNames(names)}. What was ${isStaged ? 'staged' : 'left out'} is kept: ${commandLine(['git', ...command])}`;
  });
  const alwaysLeftOut = `Left out, as you have said before: ${formatNames([...always.keys()])}.`;
  return [...(always.size > 0 ? [alwaysLeftOut] : []), ...sentences].join(' ');
}

/** Lists the files that the next commit leaves out, because the user has decided so for all chats. */
export const listLeftOut = async (checkout: string, isSent: IsSent): Promise<Set<string>> =>
  new Set([...(await findUnsettled(checkout, isSent)).leftOut.keys()].map(readablePath));

/** Removes the files that the user leaves out of all chats from a worktree. Returns a message for the user, or null. */
export async function leaveOutAgain(checkout: string, isSent: IsSent, staged?: string[]) {
  return leaveOut(checkout, (await findUnsettled(checkout, isSent, staged)).leftOut);
}

interface Sending {
  isSent: IsSent;
  /** The files to commit, if not all changes are committed. */
  staged?: readonly string[];
  /** Whether the user has agreed to push the commits that the last question named. */
  sendsOwnCommits?: boolean;
  /** Whether the branch is pushed to the remote that git chooses, which may not be `origin`. */
  isPush?: boolean;
}

/** Stores whether the user includes the files, which applies to this chat, or leaves them out, which applies to all. */
async function saveAnswer(checkout: string, files: readonly OwnFile[], takesAlong: boolean) {
  if (files.length === 0) return;
  const origins = files.map(({ origin }) => origin);
  if (takesAlong) await noteAgreed(checkout, origins);
  const keys = new Set(files.map(getLeftOutKey));
  const leftOutKeys = await readLeftOut(checkout);
  const otherKeys = [...leftOutKeys].filter((key) => !keys.has(key));
  if (takesAlong && otherKeys.length === leftOutKeys.size) return;
  await writeLeftOut(checkout, takesAlong ? otherKeys : [...otherKeys, ...keys]);
}

/**
 * Before a commit, removes the user's own files unless the user agrees to include them. Returns a question if the
 * answer doesn't cover all files, or else a message about the removed ones. The caller must hold the checkout's lock.
 */
export async function settleOwnFiles(
  checkout: string,
  answer: OwnFilesAnswer | undefined,
  { staged, isSent }: Sending,
): Promise<{ question: OwnFilesQuestion | null; note: string | null }> {
  const { asked, leftOut } = await findUnsettled(checkout, isSent, staged);
  const ownFiles = [...asked.keys()].map(readablePath);
  const answeredNames = new Set(answer?.names);
  if (ownFiles.some((name) => !answeredNames.has(name))) {
    const reworked = await filterFiles(asked, (_, { isReworked }) => isReworked);
    const reworkedFiles = [...reworked.keys()].map(readablePath);
    const question = { ownFiles, ...(reworkedFiles.length > 0 && { reworkedFiles }) };
    return { question, note: null };
  }
  const takesAlong = answer?.takesAlong === true;
  await saveAnswer(checkout, [...asked.values()], takesAlong);
  const note = await leaveOut(checkout, leftOut, takesAlong ? undefined : asked);
  return { question: null, note };
}

/** Creates the result of a git action that can't start before the user has answered the question. */
export function askAboutOwnFiles(question: OwnFilesQuestion): IpcFailure & OwnFilesQuestion {
  const { ownFiles = [], reworkedFiles = [] } = question;
  const isReworked = new Set(reworkedFiles);
  const untouched = ownFiles.filter((name) => !isReworked.has(name));
  const sentences = [
    untouched.length > 0 &&
      `These files came from your project folder, and this chat hasn't changed them: ${untouched.join(', ')}.`,
    reworkedFiles.length > 0 &&
      `You have never committed these, and this chat has changed or moved them: ${reworkedFiles.join(', ')}.`,
    'Say first whether they go along.',
  ];
  return { ...createIpcFailure(sentences.filter(Boolean).join(' '), 'OWN_FILES'), ...question };
}

/** The IDs of the commits that the user has agreed to push. */
const agreedCommits = new Set<string>();
export const agreeToSend = (...commitIds: string[]) => {
  for (const id of commitIds) agreedCommits.add(id);
};

/** The IDs of the commits that the user was asked about. The chat can create others before the user answers. */
const namedCommits = new Set<string>();

/** Returns a commit's subject. If the chat has created the commit, also names the user's own files in it. */
const describeCommit = ({ subject, files }: OwnCommit): string =>
  files ? `${subject} (with your ${formatNames(files.map(({ name }) => name))})` : subject;

/** Finds the user's own commits that can't be pushed before the user agrees, and whether the user was already asked. */
export async function findUnaskedCommits(checkout: string, isSent: IsSent, isPush = false) {
  const found = await findOwnCommits(checkout, isPush);
  const agreed = await readAgreed(checkout);
  const hasFiles = found.commits.some(({ files }) => files);
  const isOnHost = hasFiles ? await findSentFiles(checkout) : undefined;
  const unasked = found.commits.flatMap((commit) => {
    const files = commit.files?.filter(
      (file) => !agreed.has(file.origin) && !isOnHost?.(file, true),
    );
    const isAgreed = files?.length === 0 || agreedCommits.has(commit.id);
    if (isAgreed && !commit.isTakenBack) return [];
    const own = { ...commit, ...(files && { files }) };
    return [{ ...own, subject: describeCommit(own) }];
  });
  const commits = unasked.length > 0 && (await isSent(checkout)) ? unasked : [];
  const wasTold = commits.every(({ id }) => namedCommits.has(id));
  for (const { id } of commits) namedCommits.add(id);
  return { ...found, commits, wasTold };
}

/** Returns why the work can't be pushed while it contains commits that the user has removed, or null if it has none. */
export function refuseTakenBack({ branch, commits, lastTakenBack }: OwnCommits): IpcFailure | null {
  const takenBack = commits.filter(({ isTakenBack }) => isTakenBack);
  if (takenBack.length === 0) return null;
  const place = branch ? `on your ${branch}` : 'in your project folder';
  const still = `This chat still has what you have taken back ${place}: ${nameCommits(takenBack)}. Nothing was sent.`;
  const shown = takenBack.map(({ id }) => id.slice(0, 10)).join(' ');
  return lastTakenBack
    ? createIpcFailure(
        `${still} It can go on without that: ${rebaseWithout(branch, lastTakenBack)}`,
        'TAKEN_BACK',
      )
    : createIpcFailure(
        `${still} Its agent has work of its own in there, and has to take out what your ${branch || 'project folder'} lacks of this: git show ${shown}`,
      );
}

/** Returns why the work can't be pushed yet because of the user's own commits, or null if nothing prevents it. */
export async function settleOwnCommits(
  checkout: string,
  { isSent, sendsOwnCommits, isPush }: Sending,
): Promise<IpcFailure | null> {
  const found = await findUnaskedCommits(checkout, isSent, isPush);
  const { branch, commits, isHostEmpty, otherRemote, wasTold } = found;
  const refusal = refuseTakenBack(found);
  if (refusal || commits.length === 0) return refusal;
  if (sendsOwnCommits && wasTold) {
    agreeToSend(...commits.map(({ id }) => id));
    const files = commits.flatMap((commit) => commit.files ?? []);
    await saveAnswer(checkout, files, true);
    return null;
  }
  const { repository } = await readGitHubOrigin(checkout);
  const origin = repository || !(await hasOtherHost(checkout)) ? 'GitHub' : 'origin';
  const host = otherRemote ?? origin;
  const named = `${nameCommits(commits)}. Nothing was sent.`;
  if (commits.every(({ files }) => files)) {
    return createIpcFailure(
      `This chat's agent has committed files that came from your project folder: ${named} To keep them here, have the agent commit its work again without them.`,
      'OWN_COMMITS',
    );
  }
  const count = commits.length === 1 ? 'a commit' : `${commits.length} commits`;
  const whose = branch ? `your ${branch}` : 'work of yours';
  const has = isHostEmpty
    ? `${host} has nothing of this project yet, so ${whose} would go along, with ${count}`
    : `This chat has work of yours, with ${count} that ${host} lacks`;
  const told = isChatWorktree(checkout) ? has : `Your ${branch} has ${count} that ${host} lacks`;
  return createIpcFailure(`${told}: ${named}`, 'OWN_COMMITS');
}

/**
 * Throws an error if the user would have to be asked before a chat's work is committed or pushed. Used for requests
 * from other devices, which can't show the question. In the project folder, the user can always push.
 */
export async function assertNothingUnasked(
  checkout: string,
  { isSending, ...extent }: Sending & { isSending: boolean },
): Promise<void> {
  if (!isChatWorktree(checkout)) return;
  const { question } = await settleOwnFiles(checkout, undefined, extent);
  const refusal = question
    ? askAboutOwnFiles(question)
    : isSending && (await settleOwnCommits(checkout, extent));
  if (refusal) throw new Error(refusal.error);
}
