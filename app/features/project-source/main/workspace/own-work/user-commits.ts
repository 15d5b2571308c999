import {
  getProjectFolderOfWorktree,
  isChatWorktree,
  mayHaveLostCommit,
  readFormerHeads,
  returnOnGitError,
  runGit,
} from '../../../../../../base/node/git';
import { createRemoteRefArguments, updateRemoteBranches } from '../../publishing/remote-branches';
import { findFirstCommitWithStarterFiles } from '../../starters/starter-baseline';
import { findUserBranch } from '../branch-base';
import { readCheckedOutBranch } from '../branch-names';
import { detectDefaultBranch, findHostRefsOfChat } from '../default-branch';
import { findRemotesAndBaseBranches, type GitHost } from '../git-host';
import {
  getHistory,
  type LoggedCommit,
  MAX_LOGGED_COMMITS,
  readCommitLog,
} from '../worktrees/commit-log';
import { readHead } from '../worktrees/copy-checkout-state';
import { getCommonGitFolder } from '../worktrees/linked-worktrees';
import { excludePlainMerges, findUnmergedCommits } from './changed-lines';
import { createChatCommitCheck, getIds, readReflogsOfChatBranches } from './chat-commits';
import { readChatStartCommit } from './chat-records';
import { findUserFilesInCommits, headsWithoutUndoneWork, type UserFile } from './user-files';

export interface UserCommit {
  id: string;
  subject: string;
  /** Whether this commit was in the user's branch when the chat started, but its changes have since been removed. */
  isRemoved: boolean;
  /** The files in this commit that contain the user's own changes. Undefined if the user has created the commit. */
  files?: readonly UserFile[];
}

export interface UserCommits {
  branch: string;
  /** The newest commit comes first. */
  commits: UserCommit[];
  /** Whether nothing of the project was ever pushed to the git host. */
  isHostEmpty?: boolean;
  /** The name of the remote that would get the commits, unless it is `origin`. */
  otherRemote?: string;
  lastRemoved?: string;
}

const MAX_CHAT_COMMITS = 1000;
const MAIN_REFS = ['refs/heads/main', 'refs/heads/master'];

const splitLines = (text: string): string[] => text.split('\n').filter(Boolean);

async function createCommitChecks(checkout: string, { all, first, before }: UnsentWork) {
  const reflogs = await readReflogsOfChatBranches(checkout);
  const isOfChat = await createChatCommitCheck(checkout, all, reflogs);
  const initialUserCommits = before.filter((commit) => !isOfChat(commit));
  const userAuthors = new Set(initialUserCommits.map(({ author }) => author));
  const isInitial = ({ author }: LoggedCommit) => userAuthors.has(author);
  // Git deletes old reflog entries, so commits older than the oldest remaining entry count as created by the chat.
  const oldestEntry = reflogs.entries.findLast(({ ref }) => ref === 'HEAD');
  // Creating a worktree adds a reflog entry without a message. If that one is the oldest, no entries were deleted.
  const isComplete = !first || oldestEntry?.text === '';
  const unknownUntil = isComplete ? 0 : (oldestEntry?.time ?? Number.POSITIVE_INFINITY);
  const isOwn = (commit: LoggedCommit) =>
    !isOfChat(commit) && (isInitial(commit) || commit.time > unknownUntil);
  const made = reflogs.made.filter(isOfChat);
  return { isOwn, isInitial, made, idsCreatedByChats: new Set(getIds(reflogs.created)) };
}

const ALL_OWN = { isOwn: () => true, isInitial: () => true, made: [] };

type UnsentWork = Awaited<ReturnType<typeof readUnsent>>;

async function readUnsent(checkout: string, head: string, sentRefs: readonly string[]) {
  const first = isChatWorktree(checkout) ? await readChatStartCommit(checkout) : '';
  const tips = first ? [head, first, ...(await readFormerHeads(checkout))] : [head];
  const listUnsent = (from: readonly string[]) =>
    readCommitLog(checkout, [...from, '--not', ...sentRefs]);
  const unsent = await listUnsent(tips);
  const hasUndoneNothing = getHistory([head], unsent).length === unsent.length;
  headsWithoutUndoneWork.set(checkout, hasUndoneNothing ? tips.join() : '');
  const mayHostBeEmpty =
    unsent.length === MAX_LOGGED_COMMITS || unsent.some(({ parents }) => !parents[0]);
  const findSent = () => runGit(['rev-list', '--max-count=1', ...sentRefs, '--'], checkout);
  const isHostEmpty = mayHostBeEmpty && !(sentRefs.length > 0 && (await findSent()));
  // If the git host has no part of the project yet, a push also includes the main branch.
  const findMain = ['for-each-ref', '--count=1', '--format=%(objectname)', ...MAIN_REFS];
  const main = isHostEmpty ? splitLines(await runGit(findMain, checkout)) : [];
  const all = main.length > 0 ? await listUnsent([...tips, ...main]) : unsent;
  const [commits, before] = [getHistory([head, ...main], all), getHistory([first], all)];
  return { all, commits, first, before, isHostEmpty };
}

/** Returns the commits that a branch lacks. Returns none if the user has renamed or deleted the branch. */
async function findMissing(checkout: string, ids: readonly string[], branch: string) {
  if (ids.length === 0) return [];
  const list = runGit(['rev-list', ...ids, '--not', branch, '--'], checkout);
  const unreachable = new Set(splitLines(await list.catch(returnOnGitError(''))));
  const candidates = ids.filter((id) => unreachable.has(id));
  return findUnmergedCommits(checkout, candidates, [branch]);
}

/** Finds commits that were in the project when the chat started, but that the user has since removed. */
async function findRemoved(
  checkout: string,
  userBranch: string,
  initial: readonly LoggedCommit[],
  { commits, before }: UnsentWork,
  { isOwn, idsCreatedByChats }: Awaited<ReturnType<typeof createCommitChecks>>,
) {
  const originalIds = new Set(getIds(before));
  // If a chat rebases or amends a commit, the ID changes, but `author`, which includes the time, stays the same.
  const originalIdsByAuthor = new Map(before.map(({ id, author }) => [author, id]));
  const isChangedByChat = (id: string) => !originalIds.has(id) && idsCreatedByChats.has(id);
  const getOwnAndOriginalId = ({ id, author }: LoggedCommit) =>
    isChangedByChat(id) ? [id, originalIdsByAuthor.get(author) ?? id] : [id];
  const selectMissing = async (candidates: readonly LoggedCommit[], ref: string) => {
    const ids = candidates.flatMap(getOwnAndOriginalId);
    const missingIds = new Set(await findMissing(checkout, ids, ref));
    return candidates.filter((one) => getOwnAndOriginalId(one).every((id) => missingIds.has(id)));
  };
  const missing = userBranch ? await selectMissing(initial, `refs/heads/${userBranch}`) : initial;
  const removed = await selectMissing(missing, 'main-worktree/HEAD');
  const branch =
    userBranch && removed.length === missing.length
      ? userBranch
      : ((await readCheckedOutBranch(getProjectFolderOfWorktree(checkout))) ?? '');
  const found = { branch, removed: new Set(removed) };
  const [last] = removed;
  if (!branch || !last || !getHistory([last.id], commits).every(isOwn)) return found;
  const changedIds = getIds(removed).filter(isChangedByChat);
  const startCommit = getIds(before).slice(0, 1);
  const chatWork = await findUnmergedCommits(checkout, changedIds, startCommit);
  return chatWork.length > 0 ? found : { ...found, lastRemoved: last.id };
}

/** Finds the user's own commits in a checkout whose changes are missing from all of the host's branches in `hostRefs`. */
async function findUserCommitsMissingFrom(
  hostRefs: readonly string[],
  checkout: string,
  { branch, commit: head }: { branch: string; commit: string },
  host: GitHost,
): Promise<UserCommits> {
  const unsent = await readUnsent(checkout, head, hostRefs);
  const { commits, isHostEmpty } = unsent;
  if (commits.length === 0) return { branch, commits: [] };
  const checks = isChatWorktree(checkout) ? await createCommitChecks(checkout, unsent) : null;
  const { isOwn, isInitial, made } = checks ?? ALL_OWN;
  const starter = isHostEmpty ? await findFirstCommitWithStarterFiles(checkout) : '';
  const candidates = commits.filter((commit) => commit.id !== starter && isOwn(commit));
  const open = await excludePlainMerges(checkout, candidates);
  const sentRefs = isHostEmpty ? [] : hostRefs;
  const openSet = new Set(open);
  const others = commits.filter((commit) => !openSet.has(commit));
  const later = getIds(open.filter((commit) => !isInitial(commit)));
  const ofThisChat = later.length > 0 ? made.filter(({ chat }) => chat === checkout) : [];
  const chatCommits = checks ? [...ofThisChat, ...others] : [];
  const files = await findUserFilesInCommits(checkout, chatCommits, made);
  const compared = [...files].flatMap(([id, ownFiles]) => (ownFiles.length === 0 ? id : []));
  const madeIds = compared.slice(0, MAX_CHAT_COMMITS);
  const missing = new Set([
    ...(await findUnmergedCommits(checkout, getIds(open.filter(isInitial)), sentRefs)),
    ...(await findUnmergedCommits(checkout, later, sentRefs, madeIds)),
  ]);
  const own = open.filter(({ id }) => missing.has(id));
  const otherRemote = host.remotes[0] === 'origin' ? undefined : host.remotes[0];
  const hostState = { isHostEmpty, otherRemote };
  const toOwn = ({ id, subject }: LoggedCommit, isRemoved = false) => ({ id, subject, isRemoved });
  if (!checks) return { branch, commits: own.map((commit) => toOwn(commit)), ...hostState };

  const userBranch = findUserBranch(host.bases, checkout, branch);
  const initial = own.filter(isInitial);
  const { removed, ...place } = await findRemoved(checkout, userBranch, initial, unsent, checks);
  const withFiles = others.flatMap((commit) => {
    const ownFiles = files.get(commit.id) ?? [];
    return ownFiles.length > 0 ? [{ ...toOwn(commit), files: ownFiles }] : [];
  });
  const withState = own.map((commit) => toOwn(commit, removed.has(commit)));
  return { ...place, ...hostState, commits: [...withState, ...withFiles] };
}

/** Finds the user's own commits that a push would send to the git host for the first time. */
export async function findUnpushedUserCommits(
  checkout: string,
  usesPushRemoteOfBranch = false,
  updatesRemoteBranches = false,
): Promise<UserCommits> {
  const { branch: currentBranch, commit } = await readHead(checkout);
  const branch = currentBranch ?? '';
  if (!commit) return { branch, commits: [] };
  const host = await findRemotesAndBaseBranches(checkout, usesPushRemoteOfBranch ? branch : '');
  if (updatesRemoteBranches && isChatWorktree(checkout) && !host.isOnVostrelGit) {
    await updateRemoteBranches(host, { findMainBranch: () => detectDefaultBranch(checkout) });
  }
  const findMissingFrom = (hostRefs: readonly string[]) =>
    findUserCommitsMissingFrom(hostRefs, checkout, { branch, commit }, host);
  const userBranch = findUserBranch(host.bases, checkout, branch);
  const first = isChatWorktree(checkout) ? await readChatStartCommit(checkout) : '';
  const mayBeLost = await mayHaveLostCommit(getCommonGitFolder(checkout), userBranch, first);
  // Commits that the user has removed only count as pushed on these branches. Others may be backups.
  const missing = mayBeLost ? await findMissingFrom(await findHostRefsOfChat(host, branch)) : null;
  if (missing?.commits.length === 0) return missing;
  const unpushed = await findMissingFrom(await createRemoteRefArguments(host));
  if (!missing?.commits.some(({ isRemoved }) => isRemoved)) return unpushed;
  const unpushedIds = new Set(getIds(unpushed.commits));
  const commits = missing.commits.filter(({ id, isRemoved }) => isRemoved || unpushedIds.has(id));
  return { ...missing, commits };
}
