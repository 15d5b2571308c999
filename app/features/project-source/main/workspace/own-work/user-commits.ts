import { basename, join } from 'node:path';
import {
  GIT_LIST_MAX_OUTPUT_BYTES,
  getProjectFolderOfWorktree,
  hasGitCommandSucceeded,
  isChatWorktree,
  runGit,
} from '../../../../../../base/node/git';
import { HAS_MADE } from '../../publishing/replaced-commit';
import { findStarterCommit } from '../../starters/starter-baseline';
import { checkedOutBranch } from '../branch-names';
import { readHead } from '../worktrees/take-over-state';
import { WORKTREE_BRANCH_PREFIX } from '../worktrees/worktree-names';
import { findCommitsMissingFrom } from './changed-lines';
import { getChatHeadRefs, readChatStartCommit } from './chat-records';
import { findGitHost, type GitHost, getRemoteRefs } from './git-host';
import { findUserFilesInCommits, type UserFile } from './user-files';

export interface UserCommit {
  id: string;
  subject: string;
  /** Whether the chat began with this commit, but the user has since removed its changes from their own branch. */
  isRemoved: boolean;
  /** The user's own files in a commit that the chat has created. Absent if the user has created the commit. */
  files?: readonly UserFile[];
}

export interface UserCommits {
  /** The user's branch that the work is based on, or else the one that is checked out. Empty if there is none. */
  branch: string;
  /** The newest commit comes first. */
  commits: UserCommit[];
  /** Whether nothing of the project was ever pushed to the git host. */
  isHostEmpty?: boolean;
  /** The name of the remote that would get the commits, unless it is `origin`. */
  otherRemote?: string;
  /** The newest removed commit. Absent if the chat's work would get lost by leaving out all commits up to it. */
  lastRemoved?: string;
}

/** The maximum number of unpushed commits that are listed. */
const MAX_UNSENT = 5000;
/** The maximum number of the chats' commits that the user's own commits are compared with. */
const MAX_CHAT_COMMITS = 1000;

const splitLines = (text: string): string[] => text.split('\n').filter(Boolean);

interface UnsentCommit {
  id: string;
  parents: readonly string[];
  /** The author's time and email address. A commit keeps them when it is amended or rebased. */
  author: string;
  time: number;
  subject: string;
}

/** Lists the given commits and their ancestors that the git host lacks, beginning with the newest. */
async function listUnsent(checkout: string, tips: readonly string[], host: GitHost) {
  const format = '--format=%H%x09%P%x09%at %ae%x09%ct%x09%s';
  const list = ['log', '--date-order', '--ignore-missing', `--max-count=${MAX_UNSENT}`, format];
  const options = { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
  const range = [...tips, '--not', ...getRemoteRefs(host), '--'];
  const log = await runGit([...list, ...range], checkout, options);
  return splitLines(log).map((line) => {
    const [id = '', parentIds = '', author = '', time, ...subject] = line.split('\t');
    const parents = parentIds.split(' ');
    return { id, parents, author, time: Number(time), subject: subject.join('\t') };
  });
}

/** Selects the tips and their ancestors from a list in which each commit comes before its parents. */
function getHistory(tips: readonly string[], commits: readonly UnsentCommit[]): UnsentCommit[] {
  const reachable = new Set(tips);
  return commits.filter(({ id, parents }) => {
    if (!reachable.has(id)) return false;
    for (const parent of parents) reachable.add(parent);
    return true;
  });
}

/** Match the reflog messages of commands that create a new commit, or that recreate an existing one. */
const CREATES = /^(?:commit(?: \((?:initial|merge)\))?|revert|am): /;
const RECREATES = /^(?:commit \(amend\)|rebase|cherry-pick)/;

/**
 * Returns functions that tell the user's own commits from those of the project's chats, which are recorded in the
 * reflogs of the chats' worktrees and branches. An amended or rebased commit is recognized by its author and time.
 */
async function createCommitChecks(checkout: string, { first, before }: UnsentWork) {
  const chatBranches = `--branches=${WORKTREE_BRANCH_PREFIX}*`;
  const refs = ['HEAD', ...getChatHeadRefs(checkout), chatBranches];
  const list = ['log', '--walk-reflogs', '--ignore-missing'];
  const format = '--format=%gD%x09%H%x09%at %ae%x09%ct%x09%gs';
  const log = await runGit([...list, format, ...refs, '--'], checkout, {
    maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
  });
  const steps = splitLines(log).map((line) => {
    const [selector = '', id = '', author = '', time, text = ''] = line.split('\t');
    return { selector, id, author, time: Number(time), text };
  });
  const created = steps.filter(({ text }) => CREATES.test(text));
  const authors = new Set(created.map(({ author }) => author));
  const recreated = steps.filter(({ author, text }) => RECREATES.test(text) && authors.has(author));
  const made = new Set([...created, ...recreated].map(({ id }) => id));
  const authorsByChat = new Map<string, Set<string>>();
  for (const { selector, author } of [...created, ...recreated]) {
    // The reflogs of other chats are named `worktrees/NAME/HEAD` and `refs/heads/vostrel/NAME`.
    const [, name] = /\/([^/]+)(?:\/HEAD)?@/.exec(selector) ?? [];
    if (!name || name === basename(checkout)) continue;
    const chat = join(checkout, '..', name);
    authorsByChat.set(chat, (authorsByChat.get(chat) ?? new Set()).add(author));
  }
  const userAuthors = new Set(before.flatMap(({ id, author }) => (made.has(id) ? [] : [author])));
  // Git deletes old reflog entries. Commits that are older than the oldest entry count as the chat's.
  const oldest = steps.findLast(({ selector }) => selector.startsWith('HEAD@'));
  const isComplete = !first || oldest?.text === '';
  const unknownUntil = isComplete ? 0 : (oldest?.time ?? Number.POSITIVE_INFINITY);
  const isInitial = ({ author }: UnsentCommit) => userAuthors.has(author);
  const isOwn = (commit: UnsentCommit) =>
    !made.has(commit.id) &&
    (isInitial(commit) || !(authors.has(commit.author) || commit.time <= unknownUntil));
  const isOfChat = new Set(steps.flatMap(({ id, text }) => (HAS_MADE.test(text) ? [id] : [])));
  return { isOwn, isInitial, made: [...made], isOfChat, authorsByChat };
}

/** Used instead of `createCommitChecks` in the project folder, where all commits are the user's own. */
const ALL_OWN = { isOwn: () => true, isInitial: () => true, made: [] };

/** Returns the user's branch that a chat is based on, directly or through other chats. Empty if it is unknown. */
function findUserBranch(checkout: string, current: string, { bases }: GitHost): string {
  const isOfChat = (name: string) => name.startsWith(WORKTREE_BRANCH_PREFIX);
  // The agent may have switched to a branch of its own. The chat's branch is named after the worktree.
  let branch = isOfChat(current) ? current : WORKTREE_BRANCH_PREFIX + basename(checkout);
  const visited = new Set<string>();
  while (isOfChat(branch) && !visited.has(branch)) {
    visited.add(branch);
    branch = bases.of(branch) ?? '';
  }
  return isOfChat(branch) ? '' : branch;
}

/** The commits of a checkout that the git host lacks. */
interface UnsentWork {
  commits: readonly UnsentCommit[];
  /** The ID of the commit that the chat began with. Empty in the project folder, or if it is unknown. */
  first: string;
  /** The commit that the chat began with and its ancestors, even if the agent has removed them since. */
  before: readonly UnsentCommit[];
  isHostEmpty: boolean;
}

async function readUnsent(checkout: string, head: string, host: GitHost): Promise<UnsentWork> {
  const first = isChatWorktree(checkout) ? await readChatStartCommit(checkout) : '';
  const tips = [head, ...(first ? [first] : [])];
  const unsent = await listUnsent(checkout, tips, host);
  const createResult = (all: readonly UnsentCommit[], main?: readonly string[]): UnsentWork => ({
    commits: getHistory([head, ...(main ?? [])], all),
    first,
    before: getHistory([first], all),
    isHostEmpty: main !== undefined,
  });
  const mayBeEmpty = unsent.length === MAX_UNSENT || unsent.some(({ parents }) => !parents[0]);
  const findRef = (...patterns: string[]) =>
    runGit(['for-each-ref', '--count=1', '--format=%(objectname)', ...patterns], checkout);
  const refs = host.remotes.map((name) => `refs/remotes/${name}/`);
  if (!mayBeEmpty || (refs.length > 0 && (await findRef(...refs)))) return createResult(unsent);
  // If the git host has nothing of the project yet, the main branch is pushed as well.
  const main = splitLines(await findRef('refs/heads/main', 'refs/heads/master'));
  return createResult(await listUnsent(checkout, [...tips, ...main], host), main);
}

const getIds = (commits: readonly UnsentCommit[]) => commits.map(({ id }) => id);

/** Returns those of the commits whose changes a branch lacks. Expects the newest commit first. */
async function findMissing(checkout: string, ids: readonly string[], branch: string) {
  if (ids.length === 0) return [];
  const list = ['rev-list', '--ignore-missing', ...ids, '--not', branch, '--'];
  const unreachable = new Set(splitLines(await runGit(list, checkout)));
  const candidates = ids.filter((id) => unreachable.has(id));
  return findCommitsMissingFrom(checkout, candidates, [branch]);
}

/** Finds the commits that a chat began with, but whose changes the user's branch and project folder no longer have. */
async function findRemoved(
  checkout: string,
  userBranch: string,
  initial: readonly UnsentCommit[],
  { commits, before }: UnsentWork,
  { isOwn, isOfChat }: Awaited<ReturnType<typeof createCommitChecks>>,
) {
  const originalIds = new Set(getIds(before));
  const idsByAuthor = new Map(before.map(({ id, author }) => [author, id]));
  // If the chat has amended or rebased a commit, its original version is compared as well.
  const isChangedByChat = (id: string) => !originalIds.has(id) && isOfChat.has(id);
  const getOriginalId = ({ id, author }: UnsentCommit) =>
    isChangedByChat(id) ? (idsByAuthor.get(author) ?? id) : id;
  const selectMissing = async (some: readonly UnsentCommit[], ref: string) => {
    const missingIds = new Set(await findMissing(checkout, getIds(some), ref));
    const missing = some.filter(({ id }) => missingIds.has(id));
    const originals = new Set(await findMissing(checkout, missing.map(getOriginalId), ref));
    return missing.filter((commit) => originals.has(getOriginalId(commit)));
  };
  const missing = userBranch ? await selectMissing(initial, `refs/heads/${userBranch}`) : initial;
  const removed = await selectMissing(missing, 'main-worktree/HEAD');
  const verify = ['show-ref', '--verify', '--quiet', `refs/heads/${userBranch}`];
  const isOnUserBranch =
    userBranch !== '' &&
    removed.length === missing.length &&
    (missing.length === 0 || (await hasGitCommandSucceeded(runGit(verify, checkout))));
  const branch = isOnUserBranch
    ? userBranch
    : ((await checkedOutBranch(getProjectFolderOfWorktree(checkout))) ?? '');
  const found = { branch, removed: new Set(removed) };
  const [last] = removed;
  if (!branch || !last || !getHistory([last.id], commits).every(isOwn)) return found;
  const changedIds = getIds(removed).filter(isChangedByChat);
  const hasChatWork =
    (await findCommitsMissingFrom(checkout, changedIds, getIds(before).slice(0, 1))).length > 0;
  return hasChatWork ? found : { ...found, lastRemoved: last.id };
}

/**
 * Finds the user's own commits that a push of the checkout's branch would send to the git host for the first time. In a
 * chat's worktree, these are the commits that no chat has created, and the chat's commits with the user's files.
 */
export async function findUserCommits(checkout: string, isPush = false): Promise<UserCommits> {
  const { branch: currentBranch, commit: head } = await readHead(checkout);
  const nothing = { branch: currentBranch ?? '', commits: [] };
  if (!head) return nothing;
  const host = await findGitHost(checkout, isPush ? nothing.branch : '');
  const unsent = await readUnsent(checkout, head, host);
  const { commits, before, isHostEmpty } = unsent;
  if (commits.length === 0) return nothing;
  const checks = isChatWorktree(checkout) ? await createCommitChecks(checkout, unsent) : null;
  const { isOwn, isInitial, made } = checks ?? ALL_OWN;
  const starter = isHostEmpty ? await findStarterCommit(checkout) : '';
  const open = commits.filter((one) => one.parents.length < 2 && one.id !== starter && isOwn(one));
  const sentRefs = isHostEmpty ? [] : getRemoteRefs(host);
  // The user may have committed changes that they copied from a chat. These don't count as the user's own.
  const later = getIds(open.filter((commit) => !isInitial(commit)));
  const missing = new Set([
    ...(await findCommitsMissingFrom(checkout, getIds(open.filter(isInitial)), sentRefs)),
    ...(await findCommitsMissingFrom(checkout, later, sentRefs, made.slice(0, MAX_CHAT_COMMITS))),
  ]);
  const own = open.filter(({ id }) => missing.has(id));
  const otherRemote = host.remotes[0] === 'origin' ? undefined : host.remotes[0];
  const hostState = { isHostEmpty, otherRemote };
  const toOwn = ({ id, subject }: UnsentCommit, isRemoved = false) => ({ id, subject, isRemoved });
  if (!checks) return { ...nothing, commits: own.map((commit) => toOwn(commit)), ...hostState };

  const userBranch = findUserBranch(checkout, nothing.branch, host);
  const initial = own.filter(isInitial);
  const { removed, ...place } = await findRemoved(checkout, userBranch, initial, unsent, checks);
  const [openSet, commitSet] = [new Set(open), new Set(commits)];
  const others = commits.filter((commit) => !openSet.has(commit));
  const undone = getIds(before.filter((commit) => !commitSet.has(commit)));
  const idsByChat = new Map<string, ReadonlySet<string>>();
  for (const [chat, authors] of checks.authorsByChat) {
    const ids = getIds(others.filter(({ author }) => authors.has(author)));
    if (ids.length > 0) idsByChat.set(chat, new Set(ids));
  }
  const files = await findUserFilesInCommits(checkout, getIds(others), undone, idsByChat);
  const withFiles = others.flatMap((commit) => {
    const ownFiles = files.get(commit.id) ?? [];
    return ownFiles.length > 0 ? [{ ...toOwn(commit), files: ownFiles }] : [];
  });
  const withState = own.map((commit) => toOwn(commit, removed.has(commit)));
  return { ...place, ...hostState, commits: [...withState, ...withFiles] };
}
