import { join } from 'node:path';
import { mapWithConcurrency } from '../../../../../../base/common/map-with-concurrency';
import {
  type PausableWork,
  runWithoutBlockingEventLoop,
} from '../../../../../../base/common/pausable-work';
import {
  isChatWorktree,
  readFormerHeads,
  returnOnGitError,
  runGit,
} from '../../../../../../base/node/git';
import { createRemoteRefArguments } from '../../publishing/remote-branches';
import { hasUncommittedChangesMadeByChat } from '../../publishing/submodule-changes';
import { decodeGitPath } from '../checkpoints/checkpoint-git';
import { findHostRefsOfChat } from '../default-branch';
import { findRemotesAndBaseBranches } from '../git-host';
import { readPathsFromGitOutput } from '../worktrees/carry-changes';
import { type CommitChange, listCommitChanges } from '../worktrees/commit-changes';
import { readCommitLog } from '../worktrees/commit-log';
import { readHead } from '../worktrees/copy-checkout-state';
import {
  filterFiles,
  getContentId,
  readVersionsOfUncommittedFiles,
  STATUS,
} from '../worktrees/file-versions';
import { isSubmodule } from '../worktrees/reset-submodule';
import {
  type CopiedChanges,
  readDigestsOfUserChanges,
  readFilesUserAgreedToCommit,
  readUserChangesRecordedAtChatStart,
} from './carried-files';
import {
  excludePlainMerges,
  findBlobsWrittenEntirelyByUser,
  hashEachChangedLine,
} from './changed-lines';
import {
  type CommitWithAuthor,
  createChatCommitCheck,
  getIds,
  type ReflogEntry,
  readReflogsOfChatBranches,
} from './chat-commits';
import { readChatStartCommit } from './chat-records';

/** A changed file in a chat's worktree, or in one of its commits. */
type ChatFile = Omit<CommitChange, 'commit'> & { commit?: string };

/** A chat's changed file that contains the user's own changes from the project folder. */
export interface UserFile extends ChatFile {
  /** The name and version of the file before the chat changed it, as one string (see `splitFileNameAndVersion`). */
  origin: string;
  /** True if the file was new and not committed yet when the chat began. */
  isAdded: boolean;
  /** Whether the chat has changed or moved a file that the user had created but not committed. */
  isReworked: boolean;
  renamed?: string;
}

/** The IDs that git gives to an empty file, in repositories with SHA-1 and SHA-256. */
const EMPTY_FILES = [
  'e69de29bb2d1d6434b8b29ae775ad8c2e48c5391',
  '473a0f4c3be8a93681a267e3b1e9a7dcda1185436fe141f7749120a303721813',
];
/** Git uses the file mode 000000 for deleted files. */
export const isDeleted = (version = ''): boolean => version.startsWith('000000 ');

/** Returns the same key for files with the same content. For empty and deleted files, the name must match, too. */
const getKey = (name: string, version: string): string => {
  const content = getContentId(version);
  const hasText = /[^0]/.test(content) && !EMPTY_FILES.includes(content);
  return hasText ? content : `${name}\n${content}`;
};

function* selectOwnFiles(
  files: readonly ChatFile[],
  { versions, added }: CopiedChanges,
  committedFiles: readonly string[],
  undoneChanges: readonly ChatFile[],
  ownContents: ReadonlySet<string>,
): PausableWork<UserFile[]> {
  const originsByKey = new Map<string, string>();
  for (const name of added) {
    yield;
    const version = versions.get(name) ?? '';
    originsByKey.set(getKey(name, version), `${name}\n${version}`);
  }
  const [copiedContents, renamed] = [new Set<string>(), new Map<string, string>()];
  for (const entry of committedFiles) {
    yield;
    const end = entry.indexOf('\t');
    const [content = '', name] = [entry.slice(0, end).split(' ')[2], entry.slice(end + 1)];
    const copy = originsByKey.get(content);
    if (copy) copiedContents.add(content);
    const original = `${name}\n${versions.get(name)}`;
    if (copy && isDeleted(versions.get(name))) renamed.set(copy, original).set(original, copy);
  }
  for (const content of copiedContents) originsByKey.delete(content);
  const written = new Map<string, string>();
  for (const { name, version } of undoneChanges) {
    yield;
    const origin = `${name}\n${version}`;
    originsByKey.set(getKey(name, version), origin);
    if (!isDeleted(version)) written.set(name, origin);
  }
  const own: UserFile[] = [];
  for (const file of files) {
    yield;
    const { name, version, isNew } = file;
    const [contentId, carried] = [getContentId(version), versions.get(name)];
    const isEdit = !added.has(name) && !isDeleted(version) && ownContents.has(contentId);
    const isOwn = carried === version || isEdit || (isNew && added.has(name));
    let origin = originsByKey.get(getKey(name, version));
    if (carried && isOwn) origin = `${name}\n${carried}`;
    else if (isNew || isEdit) origin ??= written.get(name);
    if (!origin) continue;
    own.push({
      ...file,
      origin,
      isAdded: added.has(splitFileNameAndVersion(origin)[0]),
      isReworked: origin !== `${name}\n${version}` && !isEdit,
      renamed: renamed.get(origin),
    });
  }
  return own;
}

/** Finds user files that other chats committed without consent. A commit's author and time show which chat made it. */
async function findFilesOfOtherChats(
  worktree: string,
  commits: readonly CommitWithAuthor[],
  made: readonly ReflogEntry[],
): Promise<UserFile[]> {
  const authors = new Set(commits.map(({ author }) => author));
  const entries = made.filter(({ author, chat }) => authors.has(author) && chat !== worktree);
  if (entries.length === 0) return [];
  const changes = await listCommitChanges(worktree, [...new Set(commits.map(({ id }) => id))]);
  const chats = [...new Set(entries.map(({ chat }) => chat))];
  const files = await mapWithConcurrency(8, chats, async (chat) => {
    const ofChat = new Set(entries.flatMap((entry) => (entry.chat === chat ? entry.author : [])));
    const ids = new Set(commits.flatMap(({ id, author }) => (ofChat.has(author) ? id : [])));
    const listFiles = async () => changes.filter(({ commit }) => ids.has(commit));
    const own = await findOwn(worktree, listFiles, [...ids], chat);
    const approved = own.length > 0 ? await readFilesUserAgreedToCommit(chat) : new Set();
    return own.filter(({ origin }) => !approved.has(origin));
  });
  return files.flat();
}

async function listCommits(worktree: string, ...range: string[]): Promise<string[]> {
  const list = ['rev-list', '--ignore-missing', '--max-count=1000', ...range, '--'];
  return (await runGit(list, worktree)).split('\n').filter(Boolean);
}

/** The current and former heads of chats that had undone no unpushed commits by the last push. */
export const headsWithoutUndoneWork = new Map<string, string>();

async function listUndoneChanges(worktree: string): Promise<ChatFile[]> {
  const first = await readChatStartCommit(worktree);
  const { commit } = await readHead(worktree);
  const heads = [first, ...(await readFormerHeads(worktree))];
  if (!first || headsWithoutUndoneWork.get(worktree) === [commit, ...heads].join()) return [];
  const sentRefs = await createRemoteRefArguments(await findRemotesAndBaseBranches(worktree));
  const undone = await readCommitLog(worktree, [...heads, '--not', 'HEAD', ...sentRefs]);
  if (undone.length === 0) return [];
  const reflogs = await readReflogsOfChatBranches(worktree);
  const isOfChat = await createChatCommitCheck(worktree, undone, reflogs);
  const ofOthers = undone.filter((commit) => !isOfChat(commit));
  const withChanges = await excludePlainMerges(worktree, ofOthers);
  const changes = await listCommitChanges(worktree, getIds(withChanges));
  const ofChats = undone.filter(isOfChat);
  return [...changes, ...(await findFilesOfOtherChats(worktree, ofChats, reflogs.made))];
}

/** Finds files with the user's own changes. `recordOwner` is the worktree into which these changes were copied. */
async function findOwn(
  worktree: string,
  listFiles: (copiedChanges: CopiedChanges) => Promise<readonly ChatFile[]>,
  commits?: readonly string[],
  recordOwner = worktree,
): Promise<UserFile[]> {
  const copiedChanges = await readUserChangesRecordedAtChatStart(recordOwner, worktree);
  const { versions, added } = copiedChanges;
  // Changes from the user's commits that this chat has undone, for example with `git reset --soft`.
  const undoneChanges = recordOwner === worktree ? await listUndoneChanges(worktree) : [];
  if (versions.size + undoneChanges.length === 0) return [];
  const files = await listFiles(copiedChanges);
  const contents = new Set(Array.from(versions.values(), getContentId));
  const mayBeOwn = ({ name, version }: ChatFile) =>
    versions.has(name) || contents.has(getContentId(version));
  if (undoneChanges.length === 0 && !files.some(mayBeOwn)) return [];
  const startCommit = added.size > 0 ? await readChatStartCommit(recordOwner) : '';
  const list = ['ls-tree', '-r', '-z', '--full-tree', startCommit];
  const committed = startCommit
    ? await readPathsFromGitOutput(worktree, ...list).catch(returnOnGitError([]))
    : [];
  const undoneNames = new Set(undoneChanges.map(({ name }) => name));
  const isEdited = ({ name, version }: ChatFile) =>
    versions.has(name) ? !added.has(name) && versions.get(name) !== version : undoneNames.has(name);
  const names = [...new Set(files.filter(isEdited).map(({ name }) => name))];
  const undone = [...new Set(undoneChanges.flatMap(({ commit = [] }) => commit))];
  const undoneLines = await hashEachChangedLine({ worktree, names, commits: undone });
  const ownLines = new Set([...(await readDigestsOfUserChanges(recordOwner)), ...undoneLines]);
  // Finds file versions in which all changes were made by the user. Some of the user's changes may be missing.
  const ownContents = await findBlobsWrittenEntirelyByUser(ownLines, { worktree, names, commits });
  return runWithoutBlockingEventLoop(
    selectOwnFiles(files, copiedChanges, committed, undoneChanges, ownContents),
  );
}

/** Returns the names of all uncommitted files, and whether each one is new. */
function* parseStatus(entries: readonly string[], { versions, added }: CopiedChanges) {
  const files = new Map<string, boolean>();
  for (const entry of entries) {
    yield;
    const name = entry.slice(3);
    if (!name.endsWith('/')) files.set(name, /^(?:[?A]| A)/.test(entry));
  }
  for (const [name, version] of versions) {
    yield;
    if (isSubmodule(version)) files.set(name, added.has(name));
  }
  return files;
}

/** Returns the uncommitted files in a chat's worktree that contain the user's own changes, as a map by file name. */
export async function findFilesWithUserChanges(
  worktree: string,
): Promise<ReadonlyMap<string, UserFile>> {
  if (!isChatWorktree(worktree)) return new Map();
  const userFiles = await findOwn(worktree, async (copiedChanges) => {
    const entries = await readPathsFromGitOutput(worktree, '--no-optional-locks', ...STATUS);
    const files = await runWithoutBlockingEventLoop(parseStatus(entries, copiedChanges));
    const versions = await readVersionsOfUncommittedFiles(worktree, [...files.keys()]);
    const isNew = (name: string) => files.get(name) === true;
    return Array.from(versions, ([name, version]) => ({ name, version, isNew: isNew(name) }));
  });
  for (const file of userFiles) {
    // A new submodule's version is only a commit ID, so the chat's uncommitted changes must be detected separately.
    if (!file.isAdded || !isSubmodule(file.version)) continue;
    const folder = join(worktree, decodeGitPath(file.name));
    file.isReworked ||= await hasUncommittedChangesMadeByChat(folder);
  }
  return new Map(userFiles.map((file) => [file.name, file]));
}

/** Finds the user's own uncommitted files that the chat has neither changed nor moved. */
export const findUserFilesUnchangedByChat = async (worktree: string) =>
  filterFiles(await findFilesWithUserChanges(worktree), (_, { isReworked }) => !isReworked);

/** Lists the staged files. */
export async function listStagedFiles(worktree: string): Promise<string[]> {
  const status = [...STATUS, '-uno', '--ignore-submodules=dirty'];
  const entries = await readPathsFromGitOutput(worktree, ...status);
  return entries.flatMap((entry) => (entry.startsWith(' ') ? [] : decodeGitPath(entry.slice(3))));
}

export async function findUserFilesInCommits(
  worktree: string,
  commits: readonly CommitWithAuthor[],
  chatReflogEntries: readonly ReflogEntry[],
): Promise<ReadonlyMap<string, readonly UserFile[]>> {
  const found = new Map(commits.map(({ id }): [string, UserFile[]] => [id, []]));
  const ids = [...found.keys()];
  if (ids.length === 0) return found;
  const own = await findOwn(worktree, () => listCommitChanges(worktree, ids), ids);
  const ofOthers = await findFilesOfOtherChats(worktree, commits, chatReflogEntries);
  for (const file of [...own, ...ofOthers]) found.get(file.commit ?? '')?.push(file);
  return found;
}

export function splitFileNameAndVersion(nameAndVersion: string): [name: string, version: string] {
  const end = nameAndVersion.lastIndexOf('\n');
  return [nameAndVersion.slice(0, end), nameAndVersion.slice(end + 1)];
}

function* indexChanges(
  changesNewestFirst: readonly CommitChange[],
): PausableWork<[keys: ReadonlySet<string>, newestVersions: ReadonlyMap<string, string>]> {
  const [keys, newestVersions] = [new Set<string>(), new Map<string, string>()];
  for (const { name, version } of changesNewestFirst) {
    yield;
    keys.add(getKey(name, version));
    if (!newestVersions.has(name)) newestVersions.set(name, version);
  }
  return [keys, newestVersions];
}

/**
 * Returns a check whether the user has already pushed a file. Looks for it on the main branch, the branch that the chat
 * began from and the chat's own branch, and in pushed commits of the user that are checked out in the project folder.
 * Other branches don't count: they may be backups of uncommitted files, or belong to chats with a consent of their own.
 */
export async function createPushedFileCheck(
  chatWorktree: string,
): Promise<(file: UserFile, isCommitted: boolean) => boolean> {
  const first = await readChatStartCommit(chatWorktree);
  const { branch } = await readHead(chatWorktree);
  const host = await findRemotesAndBaseBranches(chatWorktree);
  const listNew = (refs: readonly string[]) =>
    listCommits(chatWorktree, ...refs, ...(first ? [`^${first}`] : []));
  const pushed = new Set(await listNew(await createRemoteRefArguments(host)));
  for (const { id } of (await readReflogsOfChatBranches(chatWorktree)).made) pushed.delete(id);
  const checkedOut = await listNew(['main-worktree/HEAD']);
  const onTargets = await listNew(await findHostRefsOfChat(host, branch));
  const counted = new Set([...checkedOut.filter((id) => pushed.has(id)), ...onTargets]);
  const changes = await listCommitChanges(chatWorktree, [...counted]);
  const [keys, newestVersions] = await runWithoutBlockingEventLoop(indexChanges(changes));
  return ({ name, version, origin, isAdded, isReworked }, isCommitted) => {
    const [originalName, originalVersion] = splitFileNameAndVersion(origin);
    // The chat's version is outdated if a newer version of the file, with different content, has already been pushed.
    const isOutdated = isAdded && !isReworked && (newestVersions.get(name) ?? version) !== version;
    if (isOutdated && !isCommitted) return false;
    // A version that was derived from another one also counts as pushed if the other one was pushed.
    return keys.has(getKey(name, version)) || keys.has(getKey(originalName, originalVersion));
  };
}
