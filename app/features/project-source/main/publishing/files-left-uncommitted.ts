import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import {
  commitWithoutNewEnvFiles,
  findGitFolder,
  getCheckoutRoot,
  listNewEnvFiles,
  runGitAndSplitOutputAtNul,
} from '../../../../../base/node/git';
import { readFileIfPresent } from '../../../../../base/node/private-file';
import { getSizeAndTime, listUncommittedFileVersions } from './commit-snapshot';

/**
 * The names of files that a commit of staged changes has left uncommitted. Each name is mapped to the version that the
 * user has decided to leave out, or to null if the user hasn't decided yet.
 */
type FilesLeftUncommitted = Record<string, string | null>;

/** Returns the path of the file that lists what the last commit of staged changes has left uncommitted. */
const getRecordFile = (checkout: string) =>
  join(findGitFolder(checkout) ?? '', 'vostrel-left-uncommitted');

const readRecord = async (checkout: string): Promise<FilesLeftUncommitted> =>
  JSON.parse((await readFileIfPresent(getRecordFile(checkout))) ?? '{}');

const writeRecord = (checkout: string, files: FilesLeftUncommitted): Promise<void> =>
  writeFileAtomically(getRecordFile(checkout), JSON.stringify(files), 0o600);

async function readVersions(checkout: string): Promise<FilesLeftUncommitted> {
  const files = await listUncommittedFileVersions(getCheckoutRoot(checkout), getSizeAndTime);
  const decode = (name: string) => Buffer.from(name, 'latin1').toString();
  return Object.fromEntries(files.map(([name, version]) => [decode(name), version]));
}

/** Lists the names of all uncommitted files. Lists new files individually, even if their folder is new. */
export async function listUncommittedFiles(checkout: string): Promise<string[]> {
  const status = ['--no-optional-locks', 'status', '--porcelain', '--no-renames'];
  const list = [...status, '--untracked-files=all', '-z'];
  const records = await runGitAndSplitOutputAtNul(list, checkout);
  return records.map((record) => record.slice(3));
}

const listFilesForNextCommit = (checkout: string) =>
  commitWithoutNewEnvFiles(checkout, () => listUncommittedFiles(checkout));

/** Records which files are still uncommitted after the user has committed only the staged changes. */
export async function recordFilesLeftUncommitted(checkout: string): Promise<void> {
  const names = await listFilesForNextCommit(checkout);
  // A map, because a file can be called `constructor`.
  const previous = new Map(Object.entries(await readRecord(checkout)));
  await writeRecord(
    checkout,
    Object.fromEntries(names.map((name) => [name, previous.get(name) ?? null])),
  );
}

/** Returns the names of all recorded files, whether or not the user has decided about them. */
export const readNamesOfFilesLeftUncommitted = async (checkout: string): Promise<Set<string>> =>
  new Set(Object.keys(await readRecord(checkout)));

/**
 * Copies the record to the worktree in which the chat continues. The user's decisions to leave out files then apply to
 * the copies of these files.
 */
export async function copyRecordOfFilesLeftUncommitted(from: string, to: string): Promise<void> {
  const [record, versions, copiedVersions] = await Promise.all([
    readRecord(from),
    readVersions(from),
    readVersions(to),
  ]);
  const copies = Object.entries(record).map(([name, version]) => {
    const isStillLeftOut = version !== null && version === versions[name];
    return [name, isStillLeftOut ? (copiedVersions[name] ?? null) : null];
  });
  await writeRecord(to, Object.fromEntries(copies));
}

/** Deletes the record. Call this after a commit of all changes. */
export const forgetFilesLeftUncommitted = (checkout: string): Promise<void> =>
  rm(getRecordFile(checkout), { force: true });

/** The files about which the user was last asked, in the versions that they had then, by checkout. */
const askedFiles = new Map<string, FilesLeftUncommitted>();

/**
 * Lists all uncommitted files if the user has left out at least one of them by committing only the staged changes.
 * Otherwise, returns an empty list.
 */
export async function findFilesLeftUncommitted(checkout: string): Promise<string[]> {
  const leftOut = await readNamesOfFilesLeftUncommitted(checkout);
  if (leftOut.size === 0) return [];
  const names = await listFilesForNextCommit(checkout);
  return names.some((name) => leftOut.has(name)) ? names : [];
}

/** Remembers which files a question to the user names, so that the user's decision applies only to these files. */
export async function rememberAskedFiles(
  checkout: string,
  names: readonly string[],
): Promise<void> {
  const [versions, newEnvFiles] = await Promise.all([
    readVersions(checkout),
    listNewEnvFiles(checkout),
  ]);
  // Questions don't name new environment files, because these are never committed.
  const coveredNames = new Set([...names, ...newEnvFiles]);
  const files = Object.entries(versions).filter(([name]) => coveredNames.has(name));
  askedFiles.set(checkout, Object.fromEntries(files));
}

/**
 * Records that the user has decided to leave out the files that the last question named. The decision only applies to
 * the versions that these files had at that time.
 */
export async function recordDecisionToLeaveOut(checkout: string): Promise<void> {
  const files = askedFiles.get(checkout);
  if (files) await writeRecord(checkout, { ...(await readRecord(checkout)), ...files });
  askedFiles.delete(checkout);
}

/** Returns whether the user has decided to leave out all uncommitted files, and none of them has changed since. */
export async function areAllChangesKeptUncommitted(checkout: string): Promise<boolean> {
  const leftOut = await readRecord(checkout);
  if (Object.values(leftOut).every((version) => version === null)) return false;
  const files = Object.entries(await readVersions(checkout));
  return files.every(([name, version]) => leftOut[name] === version);
}
