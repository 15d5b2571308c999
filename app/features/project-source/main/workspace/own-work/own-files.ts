import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';
import { ifNothing, isMadeForConversation, runGit } from '../../../../../../base/node/git';
import { listOf } from '../worktrees/carry-changes';
import { type Change, listChanges } from '../worktrees/commit-changes';
import {
  contentOf,
  type FileVersions,
  filterFiles,
  readOpenVersions,
  STATUS,
} from '../worktrees/file-versions';
import { isSubmodule } from '../worktrees/submodule-at-commit';
import { type Carried, readCarried } from './carried-files';
import { readFirstCommit } from './chat-notes';
import { findHost, tipsOf } from './sent-to';

/** A file that goes to others with the chat's work, and is the user's own. */
export interface OwnFile {
  /** As the chat has it. */
  version: string;
  /** Its name and version when it came along. */
  origin: string;
  /** He has never committed it, and the agent has changed or moved it. */
  isReworked: boolean;
}

/** Many files begin so. Git calls them by one of these ids, as the repository names its objects. */
const EMPTY_FILES = [
  'e69de29bb2d1d6434b8b29ae775ad8c2e48c5391',
  '473a0f4c3be8a93681a267e3b1e9a7dcda1185436fe141f7749120a303721813',
];
const isGone = (version: string): boolean => version.startsWith('000000 ');
const hasText = (content: string): boolean =>
  /[^0]/.test(content) && !EMPTY_FILES.includes(content);

/** Says of a version that the chat has of a file which of the user's it is; undefined for the chat's own. */
type FindOrigin = (file: Pick<Change, 'name' | 'version' | 'isNew'>) => string | undefined;

function* originsInPieces(
  { versions, added }: Carried,
  committed: readonly string[],
  undone: readonly Change[],
): Pieces<FindOrigin> {
  const byContent = new Map<string, string>();
  const removed = new Set<string>();
  for (const name of added) {
    yield;
    const version = versions.get(name) ?? '';
    if (hasText(contentOf(version))) byContent.set(contentOf(version), `${name}\n${version}`);
  }
  // He may have copied a committed file, which the chat has moved.
  for (const entry of committed) {
    yield;
    byContent.delete(entry.slice(0, entry.indexOf('\t')).split(' ')[2] ?? '');
  }
  for (const { name, version } of undone) {
    yield;
    if (isGone(version)) removed.add(`${name}\n${version}`);
    else if (hasText(contentOf(version))) byContent.set(contentOf(version), `${name}\n${version}`);
  }
  return ({ name, version, isNew }) => {
    const own = versions.get(name);
    const isHis = own === version || (own && isNew && added.has(name));
    if (isHis) return `${name}\n${own}`;
    const same = `${name}\n${version}`;
    return removed.has(same) ? same : byContent.get(contentOf(version));
  };
}

/**
 * His files are those that lay open in his folder when the chat began. One that no commit had stays his under any
 * name with the same content, and at its path also when changed. One that a commit had is his only as it came. By their
 * content those are his, too, that he had committed before, and whose commits the agent has undone. Null for none.
 */
async function findOrigins(
  worktree: string,
  carried: Carried,
  undone: readonly string[],
): Promise<FindOrigin | null> {
  if (carried.versions.size + undone.length === 0) return null;
  const first = carried.added.size > 0 ? await readFirstCommit(worktree) : '';
  const list = ['ls-tree', '-r', '-z', '--full-tree', first];
  const committed = first ? await listOf(worktree, ...list).catch(ifNothing([])) : [];
  return inPieces(originsInPieces(carried, committed, await listChanges(worktree, undone)));
}

/** Of the user's commits with which a chat began, those that its agent has undone, and that nobody has sent. */
async function listUndone(worktree: string): Promise<string[]> {
  const first = await readFirstCommit(worktree);
  const list = async (...without: string[]) => {
    const range = ['rev-list', '--ignore-missing', '--no-merges', '--max-count=1000', first];
    const ids = await runGit([...range, '--not', 'HEAD', ...without, '--'], worktree);
    return ids.split('\n').filter(Boolean);
  };
  if (!first || (await list()).length === 0) return [];
  return list(...tipsOf(await findHost(worktree)));
}

/** By the names of what lies open whether it is new. */
function* openInPieces(
  entries: readonly string[],
  carried: FileVersions,
): Pieces<Map<string, boolean>> {
  const open = new Map<string, boolean>();
  for (const entry of entries) {
    yield;
    const name = entry.slice(3);
    // What was staged and changed again is the chat's.
    const isOwn = !/^[MDT]{2}/.test(entry) && !name.endsWith('/');
    if (isOwn) open.set(name, /^(?:[?A]| A)/.test(entry));
  }
  for (const [name, version] of carried) {
    yield;
    // The status leaves them out.
    if (isSubmodule(version)) open.set(name, false);
  }
  return open;
}

function* ownInPieces(
  versions: FileVersions,
  open: ReadonlyMap<string, boolean>,
  findOrigin: FindOrigin,
): Pieces<Map<string, OwnFile>> {
  const own = new Map<string, OwnFile>();
  for (const [name, version] of versions) {
    yield;
    const origin = findOrigin({ name, version, isNew: open.get(name) === true });
    if (origin) own.set(name, { version, origin, isReworked: origin !== `${name}\n${version}` });
  }
  return own;
}

/** What lies open in a chat's worktree and is the user's own, by its names. */
export async function findOwnFiles(worktree: string): Promise<ReadonlyMap<string, OwnFile>> {
  if (!isMadeForConversation(worktree)) return new Map();
  const carried = await readCarried(worktree);
  const findOrigin = await findOrigins(worktree, carried, await listUndone(worktree));
  if (!findOrigin) return new Map();
  const entries = await listOf(worktree, '--no-optional-locks', ...STATUS);
  const open = await inPieces(openInPieces(entries, carried.versions));
  const versions = await readOpenVersions(worktree, [...open.keys()]);
  return inPieces(ownInPieces(versions, open, findOrigin));
}

/** Those of them that the chat has as they came along. */
export const listOwnFiles = async (worktree: string): Promise<FileVersions> => {
  const own = await filterFiles(await findOwnFiles(worktree), (_, { isReworked }) => !isReworked);
  return new Map(Array.from(own, ([name, { version }]) => [name, version]));
};

/** A file of the user's own that is in a commit of the chat's. */
export interface CommittedFile extends OwnFile {
  name: string;
}

function* committedInPieces(
  changes: readonly Change[],
  findOrigin: FindOrigin,
): Pieces<Map<string, CommittedFile[]>> {
  const own = new Map<string, CommittedFile[]>();
  for (const change of changes) {
    yield;
    const { commit, name, version } = change;
    const origin = findOrigin(change);
    if (!origin) continue;
    const file = { name, version, origin, isReworked: origin !== `${name}\n${version}` };
    own.set(commit, [...(own.get(commit) ?? []), file]);
  }
  return own;
}

/** Of a chat's commits the user's own files that are in them, by the ids; it may have undone some of his. */
export async function findCommittedFiles(
  worktree: string,
  commits: readonly string[],
  undone: readonly string[],
): Promise<ReadonlyMap<string, readonly CommittedFile[]>> {
  const findOrigin =
    commits.length > 0 && (await findOrigins(worktree, await readCarried(worktree), undone));
  if (!findOrigin) return new Map();
  return inPieces(committedInPieces(await listChanges(worktree, commits), findOrigin));
}

/** The name with which a file came along, and its version then. */
export function partsOfOrigin(origin: string): [name: string, version: string] {
  const end = origin.lastIndexOf('\n');
  return [origin.slice(0, end), origin.slice(end + 1)];
}

const keyOf = (name: string, version: string): string => {
  const content = contentOf(version);
  return hasText(content) ? content : `${name}\n${content}`;
};

function* keysInPieces(changes: readonly Change[]): Pieces<ReadonlySet<string>> {
  const keys = new Set<string>();
  for (const { name, version } of changes) {
    yield;
    keys.add(keyOf(name, version));
  }
  return keys;
}

/** Says of the user's files whether the host has got them since the chat began, as they are or as they came along. */
export async function findSentFiles(worktree: string) {
  const first = await readFirstCommit(worktree);
  const list = ['rev-list', '--ignore-missing', '--max-count=1000'];
  const range = [...tipsOf(await findHost(worktree)), ...(first ? [`^${first}`] : [])];
  const ids = (await runGit([...list, ...range, '--'], worktree)).split('\n').filter(Boolean);
  const keys = await inPieces(keysInPieces(await listChanges(worktree, ids)));
  return (name: string, { version, origin }: OwnFile): boolean =>
    keys.has(keyOf(name, version)) || keys.has(keyOf(...partsOfOrigin(origin)));
}
