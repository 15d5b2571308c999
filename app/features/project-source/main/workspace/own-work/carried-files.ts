import { join } from 'node:path';
import { hasGitEntry } from '../../../../../../base/node/git';
import { decodeGitPath } from '../checkpoints/checkpoint-git';
import { readPathsFromGitOutput } from '../worktrees/carry-changes';
import {
  hashChangedLinesOfCopiedFiles,
  readVersionsOfCopiedFiles,
} from '../worktrees/copied-file-versions';
import {
  type FileVersions,
  filterFiles,
  readVersionsOfUncommittedFiles,
  type WorktreeCopyProgress,
} from '../worktrees/file-versions';
import { readChatRecords, readChatStartCommit, saveChatRecords } from './chat-records';

/** The names of the uncommitted files and submodules that were copied into a new worktree. */
interface CopiedPaths {
  files: readonly string[];
  added: readonly string[];
  submodules: readonly string[];
}

/** Bit flags for copied files. They're saved on disk, so their values must not change. */
const IS_NEW = 1;
const IS_LEFT_OUT = 2;
type Entry = [name: string, version: string, flags?: number];

/** The files that were uncommitted in the project folder when a chat began. */
export interface CopiedChanges {
  versions: FileVersions;
  /** The names of the files that weren't in the checked-out commit. */
  added: ReadonlySet<string>;
  leftOut: ReadonlySet<string>;
}

/** Returns the submodules whose checked-out commit differs from the commit that the project specifies. */
async function readMovedSubmodules(
  worktree: string,
  names: readonly string[],
  copyProgress: WorktreeCopyProgress,
): Promise<FileVersions> {
  await copyProgress.whenCopied;
  const isCheckedOut = (name: string) => hasGitEntry(join(worktree, decodeGitPath(name)));
  return readVersionsOfUncommittedFiles(worktree, names.filter(isCheckedOut), copyProgress);
}

function writeCarried(worktree: string, { versions, added, leftOut }: CopiedChanges) {
  const entries = Array.from(versions, ([name, version]): Entry => {
    const flags = (added.has(name) ? IS_NEW : 0) + (leftOut.has(name) ? IS_LEFT_OUT : 0);
    return [name, version, flags];
  });
  return saveChatRecords(worktree, 'carried-changes', entries);
}

/** Records which uncommitted changes were copied into a new worktree, so that they still count as the user's own. */
export async function recordCopiedUserChanges(
  sourceCheckout: string,
  newWorktree: string,
  { files, added, submodules }: CopiedPaths,
  copyProgress: WorktreeCopyProgress,
): Promise<void> {
  const readFiles = async () =>
    (await readVersionsOfCopiedFiles(sourceCheckout, files, copyProgress)) ??
    readVersionsOfUncommittedFiles(newWorktree, files, copyProgress);
  const allAdded = new Set(added);
  const editedFiles = files.filter((name) => !allAdded.has(name));
  const [fileVersions, lineDigests, submoduleVersions] = await Promise.all([
    files.length > 0 ? readFiles() : [],
    hashChangedLinesOfCopiedFiles(sourceCheckout, newWorktree, editedFiles, copyProgress),
    readMovedSubmodules(newWorktree, submodules, copyProgress),
  ]);
  const versions = new Map([...fileVersions, ...submoduleVersions]);
  const submoduleNames = [...submoduleVersions.keys()];
  const paths = submoduleNames.map(decodeGitPath);
  const list = ['ls-tree', '-z', '--name-only', '--full-tree', copyProgress.commit, '--', ...paths];
  const committed = paths.length > 0 ? await readPathsFromGitOutput(newWorktree, ...list) : [];
  for (const name of submoduleNames) if (!committed.includes(name)) allAdded.add(name);
  // Record for the new worktree which files and submodules were copied, in which version, and which of them are new.
  await writeCarried(newWorktree, { versions, added: allAdded, leftOut: new Set() });
  // Also record the lines that the user has changed, to recognize them even if the chat changes the files again.
  if (lineDigests.length > 0) await saveChatRecords(newWorktree, 'carried-lines', lineDigests);
}

/** Runs git in `checkoutForGit`, because the chat's worktree may no longer exist. */
export async function readUserChangesRecordedAtChatStart(
  chatWorktree: string,
  checkoutForGit = chatWorktree,
) {
  const versions = new Map<string, string>();
  const added = new Set<string>();
  const leftOut = new Set<string>();
  const withoutFlags = new Set<string>();
  await readChatRecords<Entry>(chatWorktree, 'carried-changes', ([name, version, flags]) => {
    versions.set(name, version);
    if (flags === undefined) withoutFlags.add(name);
    else if (flags & IS_NEW) added.add(name);
    if (flags && flags & IS_LEFT_OUT) leftOut.add(name);
  });
  if (withoutFlags.size === 0) return { versions, added, leftOut };
  // Records from earlier versions don't say which files are new, so compare with the chat's first commit.
  const startCommit = (await readChatStartCommit(chatWorktree)) || 'HEAD';
  const list = ['ls-tree', '-r', '-z', '--name-only', '--full-tree', startCommit];
  const filesInStartCommit = new Set(await readPathsFromGitOutput(checkoutForGit, ...list));
  for (const name of withoutFlags) if (!filesInStartCommit.has(name)) added.add(name);
  return { versions, added, leftOut };
}

/** Returns the files that were copied into the worktree, except those that Vostrel has since removed from it. */
export async function readUserChanges(worktree: string): Promise<FileVersions> {
  const { versions, leftOut } = await readUserChangesRecordedAtChatStart(worktree);
  return filterFiles(versions, (name) => !leftOut.has(name));
}

/** Records that files were removed from a chat's worktree. Merges then don't replace them in the project folder. */
export async function recordFilesRemovedFromWorktree(
  chatWorktree: string,
  fileNames: Iterable<string>,
): Promise<void> {
  const copied = await readUserChangesRecordedAtChatStart(chatWorktree);
  const leftOut = new Set([...copied.leftOut, ...fileNames]);
  await writeCarried(chatWorktree, { ...copied, leftOut });
}

async function readTexts(worktree: string, listName: 'agreed-changes' | 'carried-lines') {
  const texts = new Set<string>();
  await readChatRecords(worktree, listName, (text: string) => texts.add(text));
  return texts;
}

/** Reads the names and versions of the files that the user has agreed to include in the chat's commits. */
export const readFilesUserAgreedToCommit = (worktree: string) =>
  readTexts(worktree, 'agreed-changes');

/** Reads digests of the lines that the user had changed, but not committed, when the chat began. */
export const readDigestsOfUserChanges = (worktree: string) => readTexts(worktree, 'carried-lines');

/** Records that the user has agreed to include files in the chat's commits, so that the question isn't repeated. */
export async function recordFilesUserAgreedToCommit(
  chatWorktree: string,
  fileNamesWithVersions: readonly string[],
) {
  const earlierFiles = await readFilesUserAgreedToCommit(chatWorktree);
  const allFiles = new Set([...earlierFiles, ...fileNamesWithVersions]);
  await saveChatRecords(chatWorktree, 'agreed-changes', allFiles);
}

/** Copies the lists of the user's changed files and lines from a chat's worktree to a new worktree based on it. */
export async function copyChatRecords(sourceWorktree: string, newWorktree: string): Promise<void> {
  await writeCarried(newWorktree, await readUserChangesRecordedAtChatStart(sourceWorktree));
  for (const kind of ['carried-lines', 'agreed-changes'] as const)
    await saveChatRecords(newWorktree, kind, await readTexts(sourceWorktree, kind));
}
