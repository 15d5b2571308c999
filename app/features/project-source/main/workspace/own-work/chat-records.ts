import { mkdir, open, readdir, readFile, rename, rm, utimes } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { writeFileAtomically } from '../../../../../../base/node/atomic-file';
import { isNotFoundError, readFileStatusSync } from '../../../../../../base/node/file-status';
import { findGitFolder, isChatWorktree } from '../../../../../../base/node/git';
import { getCommonGitFolder, listLinkedWorktrees } from '../worktrees/linked-worktrees';

/** The records of a deleted worktree are kept for 90 days, which is about as long as git keeps its own records. */
const MAX_AGE_MS = 90 * 24 * 60 * 60 * 1000;

/** Match all complete entries in a JSON list that was read only partly. */
const COMPLETE_ENTRIES = {
  'carried-changes': /^.*[\da-f]"(?:,[0-3])?\],/s,
  'carried-lines': /^.*[\da-f]",/s,
  'agreed-changes': /^.*[\da-f]",/s,
};

type RecordKind = keyof typeof COMPLETE_ENTRIES;
type RecordName = RecordKind | 'first-commit';

/** Matches the names of the files that are still used. Earlier versions of Vostrel stored others in the same folder. */
const USED_FILE = /^(?:carried-changes|carried-lines|agreed-changes|first-commit)/;

async function deleteUnused(commonFolder: string): Promise<void> {
  const recordsOfAllChats = join(commonFolder, 'vostrel-chats');
  const remove = (path: string) => rm(path, { recursive: true, force: true });
  const worktrees = new Set(listLinkedWorktrees(commonFolder).map(({ path }) => basename(path)));
  // Delete a folder that only earlier versions of Vostrel used.
  await remove(join(commonFolder, 'vostrel-stashes'));
  for (const name of await readdir(recordsOfAllChats).catch(() => [])) {
    const chatFolder = join(recordsOfAllChats, name);
    const isOld = Number(readFileStatusSync(chatFolder)?.mtimeMs ?? 0) < Date.now() - MAX_AGE_MS;
    if (isOld && !worktrees.has(name)) await remove(chatFolder);
    else {
      const unusedFiles = (await readdir(chatFolder)).filter((file) => !USED_FILE.test(file));
      for (const file of unusedFiles) await remove(join(chatFolder, file));
      if (worktrees.has(name)) await utimes(chatFolder, new Date(), new Date());
    }
  }
}

/** The cleanups started since the application was launched. The keys are the git folders of the repositories. */
const cleanups = new Map<string, Promise<void>>();

/** Deletes the unused records of a repository's chats, once per launch of the application. Never throws an error. */
export function deleteRecordsOfChatsWithoutWorktree(checkout: string): Promise<void> {
  const commonFolder = getCommonGitFolder(checkout);
  const cleanup =
    cleanups.get(commonFolder) ??
    deleteUnused(commonFolder).catch((error) =>
      // Only logs the error, which occurs on a read-only disk, for example. The records can still be read.
      console.warn(`Could not delete outdated chat records in ${commonFolder}:`, error),
    );
  cleanups.set(commonFolder, cleanup);
  return cleanup;
}

/** Returns the folder with a chat's records. It isn't in the worktree, so that it remains if the worktree is lost. */
async function getRecordFolder(worktree: string): Promise<string> {
  await deleteRecordsOfChatsWithoutWorktree(worktree);
  return join(getCommonGitFolder(worktree), 'vostrel-chats', basename(worktree));
}

/** Returns the path of a record. Records of earlier Vostrel versions are in the worktree's own git folder. */
async function findRecord(worktree: string, name: RecordName): Promise<string> {
  const path = join(await getRecordFolder(worktree), name);
  const formerPath = join(findGitFolder(worktree) ?? '', name);
  return !readFileStatusSync(path) && readFileStatusSync(formerPath) ? formerPath : path;
}

async function writeChatRecord(worktree: string, name: RecordName, text: string) {
  const folder = await getRecordFolder(worktree);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFileAtomically(join(folder, name), text, 0o600);
}

export const saveChatRecords = (worktree: string, kind: RecordKind, records: Iterable<unknown>) =>
  writeChatRecord(worktree, kind, JSON.stringify([...records]));

/** Reads the file in parts, because it can be very large. */
export async function readChatRecords<Entry>(
  worktree: string,
  kind: RecordKind,
  onEntry: (entry: Entry) => void,
): Promise<void> {
  const file = await open(await findRecord(worktree, kind)).catch((error) => {
    if (isNotFoundError(error)) return null;
    throw error;
  });
  let unreadText = file ? '' : '[]';
  for await (const part of file?.createReadStream({ encoding: 'utf8' }) ?? []) {
    unreadText += part;
    const [completeEntries] = COMPLETE_ENTRIES[kind].exec(unreadText) ?? [];
    if (!completeEntries) continue;
    // Replaces the comma at the end with a bracket, so that the text is a complete JSON list.
    for (const entry of JSON.parse(`${completeEntries.slice(0, -1)}]`)) onEntry(entry);
    unreadText = `[${unreadText.slice(completeEntries.length)}`;
  }
  for (const entry of JSON.parse(unreadText)) onEntry(entry);
}

/** Returns the commit that was checked out when a chat began, or an empty string if it is unknown. */
export async function readChatStartCommit(worktree: string): Promise<string> {
  const read = (file: string) => readFile(file, 'utf8').catch(() => '');
  const recorded = await read(await findRecord(worktree, 'first-commit'));
  if (recorded) return recorded;
  const reflog = await read(join(findGitFolder(worktree) ?? '', 'logs/HEAD'));
  return /^0+ (\w+)/.exec(reflog)?.[1] ?? '';
}

export async function saveChatStartCommit(
  newWorktree: string,
  checkedOutCommit: string | null,
  sourceCheckout = '',
) {
  const sourceStart = isChatWorktree(sourceCheckout) && (await readChatStartCommit(sourceCheckout));
  const startCommit = sourceStart || checkedOutCommit;
  if (startCommit) await writeChatRecord(newWorktree, 'first-commit', startCommit);
}

const getLeftOutFile = (checkout: string) => join(getCommonGitFolder(checkout), 'vostrel-left-out');

/** Reads which files the user has decided never to commit in any chat of the project. */
export const readFilesNeverToCommit = async (checkout: string): Promise<ReadonlySet<string>> =>
  new Set(JSON.parse(await readFile(getLeftOutFile(checkout), 'utf8').catch(() => '[]')));

export const saveListOfFilesNeverToCommit = (checkout: string, files: Iterable<string>) =>
  writeFileAtomically(getLeftOutFile(checkout), JSON.stringify([...files]), 0o600);

export const deleteChatRecords = async (worktree: string): Promise<void> =>
  rm(await getRecordFolder(worktree), { recursive: true, force: true });

/** Moves the records of a lost worktree to the new worktree that continues its branch. */
export async function moveChatRecords(lostWorktree: string, newWorktree: string): Promise<void> {
  const source = await getRecordFolder(lostWorktree);
  const target = await getRecordFolder(newWorktree);
  if (source === target || !readFileStatusSync(source)) return;
  await deleteChatRecords(newWorktree);
  await rename(source, target);
}
