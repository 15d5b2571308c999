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

/** Whether what is committed in the checkout can get to another host than Vostrel Git. */
export type IsSent = (checkout: string) => Promise<boolean>;

type OwnFiles = ReadonlyMap<string, OwnFile>;

/** Under what "Leave out" is remembered: new edits of a committed file are asked about again. */
const rememberedAs = ({ isAdded, origin }: OwnFile): string =>
  isAdded ? partsOfOrigin(origin)[0] : origin;

/** Returns files by their names as git has them. If only some files are committed, it leaves out all others. */
async function findUnsettled(checkout: string, isSent: IsSent, committed?: readonly string[]) {
  const none: OwnFiles = new Map();
  const nothing = { asked: none, leftOut: none };
  const own = await findOwnFiles(checkout);
  if (own.size === 0 || !(await isSent(checkout))) return nothing;
  const agreed = await readAgreed(checkout);
  const secrets = await listNewEnvFiles(checkout);
  const isOpen = (path: string, { origin }: OwnFile) =>
    !agreed.has(origin) && !secrets.has(readablePath(path));
  const open = await filterFiles(own, isOpen);
  if (open.size === 0) return nothing;
  const known = await readLeftOut(checkout);
  const isOnHost = await findSentFiles(checkout);
  const isLeftOut = (_: string, file: OwnFile) => !file.isReworked && known.has(rememberedAs(file));
  const leftOut = await filterFiles(open, isLeftOut);
  const isUnknown = (path: string, file: OwnFile) => !leftOut.has(path) && !isOnHost(file, false);
  const asked = await filterFiles(open, isUnknown);
  // If only one name of a renamed file were sent, others would have the file twice, or not at all. A submodule can't be
  // committed without its entry in .gitmodules.
  const origins = new Set(Array.from(asked.values(), ({ origin }) => origin));
  const hasSubmodule = [...asked.values()].some(({ version }) => isSubmodule(version));
  const isNeeded = (path: string, { renamed = '' }: OwnFile) =>
    origins.has(renamed) || agreed.has(renamed) || (hasSubmodule && path === '.gitmodules');
  const others = await filterFiles(leftOut, isNeeded);
  const names = committed && new Set(committed);
  const isCommitted = (path: string) => !names || names.has(readablePath(path));
  return {
    asked: await filterFiles(new Map([...asked, ...others]), isCommitted),
    leftOut: await filterFiles(leftOut, (path) => !others.has(path) && isCommitted(path)),
  };
}

/** The user's own files that leave this computer with a commit of the worktree, and only with his yes. */
export async function listUnaskedFiles(checkout: string, isSent: IsSent, staged?: string[]) {
  const { asked } = await findUnsettled(checkout, isSent, staged);
  return new Map(Array.from(asked, ([path, file]) => [readablePath(path), file]));
}

function nameFiles(paths: readonly string[]): string {
  const others = paths.length - MOST_NAMED;
  const named = paths.slice(0, MOST_NAMED).map(readablePath).join(', ');
  return others > 0 ? `${named} and ${others} more` : named;
}

/**
 * Leaves out files that the user has left out before, and others. Returns what the user should know about them, or null if
 * there are no such files.
 */
async function leaveOut(checkout: string, known: OwnFiles, others: OwnFiles = new Map()) {
  const files = new Map([...known, ...others]);
  if (files.size === 0) return null;
  const kept = await removeOwnFiles(checkout, files);
  const names = Array.from(files.values(), ({ origin }) => partsOfOrigin(origin)[0]);
  await noteLeftOut(checkout, names);
  const sentences = kept.map(({ names, commit, isInSubmodule, isStaged }) => {
    const [first = ''] = names.map(readablePath);
    const id = commit.slice(0, 10);
    const command = isInSubmodule ? ['-C', first, 'show', id] : ['show', `${id}:${first}`];
    return `Your project folder doesn't have the same ${nameFiles(names)}. What was ${isStaged ? 'staged' : 'left out'} is kept: ${commandLine(['git', ...command])}`;
  });
  const said = `Left out, as you have said before: ${nameFiles([...known.keys()])}.`;
  return [...(known.size > 0 ? [said] : []), ...sentences].join(' ');
}

/** What he leaves out so, by the names that he knows. */
export const listLeftOut = async (checkout: string, isSent: IsSent): Promise<Set<string>> =>
  new Set([...(await findUnsettled(checkout, isSent)).leftOut.keys()].map(readablePath));

/** Before a commit of a chat's: takes out what its user leaves out in all chats. Answers a sentence that names it. */
export async function leaveOutAgain(checkout: string, isSent: IsSent, staged?: string[]) {
  return leaveOut(checkout, (await findUnsettled(checkout, isSent, staged)).leftOut);
}

interface Sending {
  isSent: IsSent;
  /** Only these are committed. */
  staged?: readonly string[];
  /** He has said yes to those that he was told of. */
  sendsOwnCommits?: boolean;
  /** The branch goes to where git pushes it, which need not be the origin. */
  isPush?: boolean;
}

/** He is asked once: what goes along is agreed for this chat, and what he leaves out he leaves out in all. */
async function noteAnswer(checkout: string, files: readonly OwnFile[], takesAlong: boolean) {
  if (files.length === 0) return;
  const origins = files.map(({ origin }) => origin);
  if (takesAlong) await noteAgreed(checkout, origins);
  const named = new Set(files.map(rememberedAs));
  const known = await readLeftOut(checkout);
  const others = [...known].filter((name) => !named.has(name));
  if (takesAlong && others.length === known.size) return;
  await writeLeftOut(checkout, takesAlong ? others : [...others, ...named]);
}

/**
 * Before a commit: does with the user's own files what he has said. The caller holds the checkout's lock.
 */
export async function settleOwnFiles(
  checkout: string,
  answer: OwnFilesAnswer | undefined,
  { staged, isSent }: Sending,
): Promise<{ question: OwnFilesQuestion | null; note: string | null }> {
  const { asked, leftOut } = await findUnsettled(checkout, isSent, staged);
  const ownFiles = [...asked.keys()].map(readablePath);
  const named = new Set(answer?.names);
  if (ownFiles.some((name) => !named.has(name))) {
    const reworked = await filterFiles(asked, (_, { isReworked }) => isReworked);
    const reworkedFiles = [...reworked.keys()].map(readablePath);
    const question = { ownFiles, ...(reworkedFiles.length > 0 && { reworkedFiles }) };
    return { question, note: null };
  }
  const takesAlong = answer?.takesAlong === true;
  await noteAnswer(checkout, [...asked.values()], takesAlong);
  const note = await leaveOut(checkout, leftOut, takesAlong ? undefined : asked);
  return { question: null, note };
}

/** How a commit is put off that the user has to be asked about. */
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

/** What he has agreed to send, by the ids of the commits. */
const agreedCommits = new Set<string>();
export const agreeToSend = (...commits: string[]) => {
  for (const commit of commits) agreedCommits.add(commit);
};

/** What he was told of. A chat can commit more while he thinks. */
const toldCommits = new Set<string>();

/** Of a chat's own commit also says what of the user's is in it. */
const describeCommit = ({ subject, files }: OwnCommit): string =>
  files ? `${subject} (with your ${nameFiles(files.map(({ name }) => name))})` : subject;

/** The user's own commits that leave this computer with the checkout's branch, and only with his yes. */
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
  const wasTold = commits.every(({ id }) => toldCommits.has(id));
  for (const { id } of commits) toldCommits.add(id);
  return { ...found, commits, wasTold };
}

/** Why work must stay here as long as it has commits that the user has taken back; null for none. */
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

/** Before work is sent: why the user's own commits keep it here; null where they may go along, or none do. */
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
    await noteAnswer(checkout, files, true);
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
 * For whoever can't be asked while he waits, such as another device: fails where anything of the user's own would
 * go along with a chat's work. In his own folder he sends his own branch.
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
