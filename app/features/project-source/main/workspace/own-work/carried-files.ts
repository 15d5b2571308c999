import { join } from 'node:path';
import { hasGitEntry } from '../../../../../../base/node/git';
import { readablePath } from '../checkpoints/checkpoint-git';
import { listOf } from '../worktrees/carry-changes';
import { type Arrival, type FileVersions, readOpenVersions } from '../worktrees/file-versions';
import { readVersionsAtSource } from '../worktrees/versions-at-source';
import { readFirstCommit, readList, writeNote } from './chat-notes';

/** What a fresh worktree has taken along, by its names. */
interface TakenAlong {
  files: readonly string[];
  /** Those of them that no commit has, and perhaps others. */
  added: readonly string[];
  submodules: readonly string[];
}

/** Earlier builds didn't note whether no commit had the file. */
type Entry = [name: string, version: string, isNew?: 0 | 1];

/** What lay open in the user's folder when a chat began. */
export interface Carried {
  versions: FileVersions;
  /** Those that no commit had. */
  added: ReadonlySet<string>;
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

const write = (worktree: string, { versions, added }: Carried): Promise<void> => {
  const entries = Array.from(
    versions,
    ([name, version]): Entry => [name, version, added.has(name) ? 1 : 0],
  );
  return writeNote(worktree, 'carried-changes', JSON.stringify(entries));
};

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
  await write(worktree, { versions: new Map([...versions, ...moved]), added: new Set(added) });
}

/** Those of the names that a commit lacks. */
async function withoutCommitted(
  worktree: string,
  commit: string,
  names: ReadonlySet<string>,
): Promise<ReadonlySet<string>> {
  const list = ['ls-tree', '-r', '-z', '--name-only', '--full-tree', commit];
  const committed = new Set(await listOf(worktree, ...list));
  return new Set([...names].filter((name) => !committed.has(name)));
}

export async function readCarried(worktree: string): Promise<Carried> {
  const versions = new Map<string, string>();
  const added = new Set<string>();
  const unknown = new Set<string>();
  await readList<Entry>(worktree, 'carried-changes', ([name, version, isNew]) => {
    versions.set(name, version);
    if (isNew === undefined) unknown.add(name);
    else if (isNew) added.add(name);
  });
  if (unknown.size === 0) return { versions, added };
  const first = (await readFirstCommit(worktree)) || 'HEAD';
  return { versions, added: await withoutCommitted(worktree, first, unknown) };
}

export const readCarriedChanges = async (worktree: string): Promise<FileVersions> =>
  (await readCarried(worktree)).versions;

/** Of what came along, what the user has agreed to send: by the names and versions with which it came. */
export async function readAgreed(worktree: string): Promise<ReadonlySet<string>> {
  const agreed = new Set<string>();
  await readList(worktree, 'agreed-changes', (origin: string) => agreed.add(origin));
  return agreed;
}

/** He is asked once, also after a restart, and where the agent makes the commit anew. */
export async function noteAgreed(worktree: string, origins: readonly string[]): Promise<void> {
  if (origins.length === 0) return;
  const all = new Set([...(await readAgreed(worktree)), ...origins]);
  await writeNote(worktree, 'agreed-changes', JSON.stringify([...all]));
}

/** Where a chat goes on from a worktree of its own, only that is the user's which was his there. */
export async function passOnNotes(from: string, to: string): Promise<void> {
  await write(to, await readCarried(from));
  await noteAgreed(to, [...(await readAgreed(from))]);
}
