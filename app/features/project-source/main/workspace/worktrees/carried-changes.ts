import { mkdir, open } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '../../../../../../base/node/atomic-file';
import { hasGitEntry } from '../../../../../../base/node/git';
import { readablePath } from '../checkpoints/checkpoint-git';
import { keepTexts, passOnTexts } from './carried-texts';
import { keepNotes, notesOf } from './chat-notes';
import { type Arrival, type FileVersions, readOpenVersions } from './file-versions';
import { readVersionsAtSource } from './versions-at-source';

const CARRIED = 'carried-changes';
const AGREED = 'agreed-changes';
const LEFT_OUT = 'left-out-changes';
const BEGUN = 'begun-files';

const fileIn = (worktree: string, name: string): string => join(notesOf(worktree), name);

async function write(worktree: string, name: string, notes: readonly unknown[]): Promise<void> {
  await mkdir(notesOf(worktree), { recursive: true, mode: 0o700 });
  await writeFileAtomically(fileIn(worktree, name), JSON.stringify(notes), 0o600);
}

/** What a fresh worktree has taken along, by its names. */
interface Carried {
  files: readonly string[];
  /** Those of them that no commit has, and perhaps others. */
  added: readonly string[];
  submodules: readonly string[];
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

/**
 * Notes in which versions a fresh worktree has taken files along that lie open elsewhere: once its work
 * is merged, they are old there.
 */
export async function noteCarriedChanges(
  source: string,
  worktree: string,
  { files, added, submodules }: Carried,
  arrival: Arrival,
): Promise<void> {
  const readFiles = async () =>
    (await readVersionsAtSource(source, files, arrival)) ??
    readOpenVersions(worktree, files, arrival);
  const [versions, moved] = await Promise.all([
    files.length > 0 ? readFiles() : [],
    readMovedSubmodules(worktree, submodules, arrival),
  ]);
  await write(worktree, CARRIED, [...versions, ...moved]);
  keepNotes(worktree);
  await keepTexts(source, worktree, added, new Map(versions));
}

/** Where a chat goes on from a worktree of its own, only those are the user's that were his there. */
export const passOnCarriedChanges = async (from: string, to: string): Promise<void> => {
  await write(to, CARRIED, [...(await readCarriedChanges(from))]);
  keepNotes(to);
  await passOnTexts(from, to);
  await noteAgreed(to, [...(await readAgreed(from))]);
  await noteLeftOut(to, [...(await readLeftOut(from))]);
  await noteBegun(to, await readBegun(from));
};

/**
 * There can be very many notes, which are read piece by piece. Each ends with its version: in names a backslash
 * stands before a quote, and never a digit.
 */
async function readNotes<Note>(
  file: string,
  wholeNotes: RegExp,
  see: (note: Note) => void,
): Promise<void> {
  const found = await open(file).catch(() => null);
  let rest = found ? '' : '[]';
  for await (const piece of found?.createReadStream({ encoding: 'utf8' }) ?? []) {
    rest += piece;
    const [whole] = wholeNotes.exec(rest) ?? [];
    if (!whole) continue;
    for (const note of JSON.parse(`${whole.slice(0, -1)}]`)) see(note);
    rest = `[${rest.slice(whole.length)}`;
  }
  for (const note of JSON.parse(rest)) see(note);
}

async function readByName(worktree: string, name: string): Promise<ReadonlyMap<string, string>> {
  const notes = new Map<string, string>();
  const see = ([file, note]: [string, string]) => notes.set(file, note);
  await readNotes(fileIn(worktree, name), /^.*[\da-f]"\],/s, see);
  return notes;
}

export const readCarriedChanges = (worktree: string): Promise<FileVersions> =>
  readByName(worktree, CARRIED);

/** Who had a chat's new files first, by their names: 1 for the chat, 0 for the project's folder. */
export type Begun = ReadonlyMap<string, string>;

export const readBegun = (worktree: string): Promise<Begun> => readByName(worktree, BEGUN);
export const noteBegun = (worktree: string, begun: Begun): Promise<void> =>
  write(worktree, BEGUN, [...begun]);

/** Its name and version when it came along. */
export const originIn = (carried: FileVersions, name: string): string =>
  `${name}\n${carried.get(name)}`;

async function readOrigins(worktree: string, name: string): Promise<ReadonlySet<string>> {
  const origins = new Set<string>();
  await readNotes(fileIn(worktree, name), /^.*[\da-f]",/s, (origin: string) => origins.add(origin));
  return origins;
}

async function noteOrigins(worktree: string, name: string, more: readonly string[]): Promise<void> {
  if (more.length === 0) return;
  const all = new Set([...(await readOrigins(worktree, name)), ...more]);
  await write(worktree, name, [...all]);
}

/** Of what came along, what the user has agreed to send: by the names and versions with which it came. */
export const readAgreed = (worktree: string) => readOrigins(worktree, AGREED);

/** He is asked once, also after a restart, and where the agent makes the commit anew. */
export const noteAgreed = (worktree: string, what: readonly string[]) =>
  noteOrigins(worktree, AGREED, what);

/** What lay there as it came along until the user left it out, by the same: no agent has moved it away. */
export const readLeftOut = (worktree: string) => readOrigins(worktree, LEFT_OUT);
export const noteLeftOut = (worktree: string, what: readonly string[]) =>
  noteOrigins(worktree, LEFT_OUT, what);
