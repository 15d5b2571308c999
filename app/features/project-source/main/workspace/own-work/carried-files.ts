import { join } from 'node:path';
import { hasGitEntry } from '../../../../../../base/node/git';
import { readablePath } from '../checkpoints/checkpoint-git';
import { listOf } from '../worktrees/carry-changes';
import {
  type Arrival,
  type FileVersions,
  filterFiles,
  readOpenVersions,
} from '../worktrees/file-versions';
import { readVersionsAtSource } from '../worktrees/versions-at-source';
import { readFirstCommit, readList, writeNote } from './chat-notes';
import { digestLines } from './same-lines';

/** What a fresh worktree has taken along, by its names. */
interface TakenAlong {
  files: readonly string[];
  /** Those of them that no commit has, and perhaps others. */
  added: readonly string[];
  submodules: readonly string[];
}

/** The flags of an entry, which add up. The earliest builds noted none. */
const IS_NEW = 1;
const IS_LEFT_OUT = 2;
type Entry = [name: string, version: string, flags?: number];

/** The files that were uncommitted in the user's folder when a chat began. */
export interface Carried {
  versions: FileVersions;
  /** The names of those that no commit had. */
  added: ReadonlySet<string>;
  /** The names of those that were then left out of the chat. */
  leftOut: ReadonlySet<string>;
}

/** Only those that are at another commit than the project names. */
async function readMovedSubmodules(
  worktree: string,
  names: readonly string[],
  arrival: Arrival,
): Promise<FileVersions> {
  if (names.length === 0) return new Map();
  await arrival.whenThere;
  const isThere = (name: string) => hasGitEntry(join(worktree, readablePath(name)));
  return readOpenVersions(worktree, names.filter(isThere), arrival);
}

const write = (worktree: string, { versions, added, leftOut }: Carried): Promise<void> => {
  const flagsOf = (name: string) =>
    (added.has(name) ? IS_NEW : 0) + (leftOut.has(name) ? IS_LEFT_OUT : 0);
  const entries = Array.from(versions, ([name, version]): Entry => [name, version, flagsOf(name)]);
  return writeNote(worktree, 'carried-changes', JSON.stringify(entries));
};

const writeLines = (worktree: string, digests: Iterable<string>): Promise<void> =>
  writeNote(worktree, 'carried-lines', JSON.stringify([...digests]));

/** Notes in which versions a fresh worktree has taken files along that lie open elsewhere: they are the user's. */
export async function noteCarriedChanges(
  source: string,
  worktree: string,
  { files, added, submodules }: TakenAlong,
  arrival: Arrival,
): Promise<void> {
  const readFiles = async () =>
    (await readVersionsAtSource(source, files, arrival)) ??
    readOpenVersions(worktree, files, arrival);
  const [versions, moved] = await Promise.all([
    files.length > 0 ? readFiles() : [],
    readMovedSubmodules(worktree, submodules, arrival),
  ]);
  const all = new Map([...versions, ...moved]);
  const list = ['ls-tree', '-z', '--name-only', '--full-tree', arrival.commit, '--'];
  const movedNames = [...moved.keys()];
  const paths = movedNames.map(readablePath);
  const committed = new Set(paths.length > 0 ? await listOf(worktree, ...list, ...paths) : []);
  const isNew = new Set([...added, ...movedNames.filter((name) => !committed.has(name))]);
  await write(worktree, { versions: all, added: isNew, leftOut: new Set() });
  const edited = files.filter((name) => !isNew.has(name));
  if (edited.length === 0) return;
  await arrival.whenThere;
  await writeLines(worktree, await digestLines({ worktree, names: edited }));
}

export async function readCarried(worktree: string): Promise<Carried> {
  const versions = new Map<string, string>();
  const added = new Set<string>();
  const leftOut = new Set<string>();
  const unknown = new Set<string>();
  await readList<Entry>(worktree, 'carried-changes', ([name, version, flags]) => {
    versions.set(name, version);
    if (flags === undefined) unknown.add(name);
    else if (flags & IS_NEW) added.add(name);
    if (flags && flags & IS_LEFT_OUT) leftOut.add(name);
  });
  if (unknown.size === 0) return { versions, added, leftOut };
  const first = (await readFirstCommit(worktree)) || 'HEAD';
  const list = ['ls-tree', '-r', '-z', '--name-only', '--full-tree', first];
  const committed = new Set(await listOf(worktree, ...list));
  for (const name of unknown) if (!committed.has(name)) added.add(name);
  return { versions, added, leftOut };
}

/** Returns the files that were copied into the worktree, except those that the user has left out since. */
export async function readCarriedChanges(worktree: string): Promise<FileVersions> {
  const { versions, leftOut } = await readCarried(worktree);
  return filterFiles(versions, (name) => !leftOut.has(name));
}

/**
 * Notes that files were left out of a chat, so that its merged work doesn't replace them in the project's folder. They
 * remain the user's, in case the agent writes them again.
 */
export async function noteLeftOut(worktree: string, names: Iterable<string>): Promise<void> {
  const carried = await readCarried(worktree);
  await write(worktree, { ...carried, leftOut: new Set([...carried.leftOut, ...names]) });
}

async function readTexts(
  worktree: string,
  note: 'agreed-changes' | 'carried-lines',
): Promise<ReadonlySet<string>> {
  const texts = new Set<string>();
  await readList(worktree, note, (text: string) => texts.add(text));
  return texts;
}

/** The files that the user has agreed to send, by the names and versions with which they came along. */
export const readAgreed = (worktree: string) => readTexts(worktree, 'agreed-changes');

/** The lines that the user had changed in committed files when the chat began, as digests. */
export const readCarriedLines = (worktree: string) => readTexts(worktree, 'carried-lines');

/** He is asked once, also after a restart, and where the agent makes the commit anew. */
export async function noteAgreed(worktree: string, origins: readonly string[]): Promise<void> {
  if (origins.length === 0) return;
  const all = new Set([...(await readAgreed(worktree)), ...origins]);
  await writeNote(worktree, 'agreed-changes', JSON.stringify([...all]));
}

/** Where a chat goes on from a worktree of its own, only that is the user's which was his there. */
export async function passOnNotes(from: string, to: string): Promise<void> {
  await write(to, await readCarried(from));
  await writeLines(to, await readCarriedLines(from));
  await noteAgreed(to, [...(await readAgreed(from))]);
}
