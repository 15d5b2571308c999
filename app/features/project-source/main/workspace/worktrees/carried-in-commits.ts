import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';
import { answerOf, runCheckpointGit } from '../checkpoints/checkpoint-git';
import { originIn } from './carried-changes';
import { isComparable, isWrittenAnew, LARGEST_TEXT } from './carried-texts';
import type { Change } from './commit-changes';
import { contentOf, type FileVersions } from './file-versions';
import { compareWithOwn, hasText, listNeverCommitted, MOST_NEW } from './reworked-files';
import { isSubmodule } from './submodule-at-commit';

/** Git may not answer more than four times as much. */
const BYTES_AT_ONCE = 16 * 1024 * 1024;

/** A file of the user's own that is in a commit of the chat's. */
export interface CommittedFile {
  name: string;
  content: string;
  /** Its name and version when it came along. */
  origin: string;
}

/** By the ids of the commits. */
export type CommittedFiles = ReadonlyMap<string, readonly CommittedFile[]>;

interface Found {
  own: Map<string, CommittedFile[]>;
  /** All names that the commits change, and those under which the files have come along. */
  names: Set<string>;
  /** New files that are none of the user's to the letter. */
  others: Change[];
}

export function note(
  own: Map<string, CommittedFile[]>,
  { commit, name, content }: Change,
  origin: string,
): void {
  const file = { name, content, origin };
  const files = own.get(commit);
  if (files) files.push(file);
  else own.set(commit, [file]);
}

function* findInPieces(changes: readonly Change[], { path, carried }: CarryingChat): Pieces<Found> {
  const byContent = new Map<string, string>();
  for (const [name, version] of carried) {
    yield;
    const content = contentOf(version);
    if (hasText(content)) byContent.set(content, name);
  }
  const found: Found = { own: new Map(), names: new Set(), others: [] };
  for (const change of changes) {
    yield;
    const { name, version, content, isNew } = change;
    const known = carried.get(name);
    const isHis = known === version || (known && isNew && !isWrittenAnew(path, name));
    const from = isHis ? name : byContent.get(content);
    found.names.add(name);
    if (from !== undefined) {
      found.names.add(from);
      note(found.own, change, originIn(carried, from));
    } else if (isNew && !isSubmodule(version)) found.others.push(change);
  }
  return found;
}

interface Blob {
  /** As git calls it. */
  content: string;
}

const readContents = (worktree: string, how: string, blobs: readonly Blob[]) => {
  const stdin = blobs.map(({ content }) => `${content}\n`).join('');
  return answerOf(runCheckpointGit(['cat-file', how], worktree, { stdin }));
};

interface Text<Of extends Blob> {
  blob: Of;
  size: number;
}

/** Those that may be texts. */
async function listTexts<Of extends Blob>(
  worktree: string,
  blobs: readonly Of[],
): Promise<Text<Of>[]> {
  if (blobs.length === 0) return [];
  const sizes = await readContents(worktree, '--batch-check=%(objectsize)', blobs);
  const all = sizes.split('\n').map(Number);
  const texts = blobs.map((blob, place) => ({ blob, size: all[place] ?? 0 }));
  return texts.filter(({ size }) => size > 0 && size <= LARGEST_TEXT);
}

/** With their bytes, one for each character. */
async function* readListed<Of extends Blob>(
  worktree: string,
  texts: readonly Text<Of>[],
): AsyncGenerator<[Of, string]> {
  const rest = [...texts];
  while (rest.length > 0) {
    let [count, total] = [0, 0];
    while (count < rest.length && total < BYTES_AT_ONCE) total += rest[count++]?.size ?? 0;
    const some = rest.splice(0, count);
    const blobs = some.map(({ blob }) => blob);
    const answer = await readContents(worktree, '--batch=%(objectsize)', blobs);
    let end = 0;
    for (const { blob, size } of some) {
      const start = answer.indexOf('\n', end) + 1;
      end = start + size + 1;
      yield [blob, answer.slice(start, start + size)];
    }
  }
}

export async function* readTexts<Of extends Blob>(worktree: string, blobs: readonly Of[]) {
  yield* readListed(worktree, await listTexts(worktree, blobs));
}

/** A chat by its worktree, and what has come along to it. */
export interface CarryingChat {
  path: string;
  carried: FileVersions;
  /** The commits with which it began, where its worktree may be gone. */
  begun?: readonly string[];
}

/** What came along to a chat, and is in these changes. */
export async function findCarried(
  worktree: string,
  changes: readonly Change[],
  chat: CarryingChat,
): Promise<Map<string, CommittedFile[]>> {
  const { path, carried, begun } = chat;
  if (carried.size === 0) return new Map();
  const { own, names, others } = await inPieces(findInPieces(changes, chat));
  const [texts, originals] = await Promise.all([
    listTexts(worktree, others.slice(0, MOST_NEW)),
    others.length > 0 ? listNeverCommitted(worktree, carried, begun) : [],
  ]);
  if (texts.length === 0 || originals.length === 0) return own;
  const isThere = (name: string) => names.has(name) || isComparable(path, name);
  const findOrigin = await compareWithOwn(path, carried, originals, isThere);
  for await (const [change, text] of readListed(worktree, texts)) {
    const from = await findOrigin(text);
    if (from !== undefined) note(own, change, originIn(carried, from));
  }
  return own;
}
