import { readFile } from 'node:fs/promises';
import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';
import { isMadeForConversation, splitList } from '../../../../../../base/node/git';
import { pathIn } from '../checkpoints/checkpoint-git';
import { originIn, readCarriedChanges } from './carried-changes';
import { isComparable } from './carried-texts';
import { listOf } from './carry-changes';
import { findCheckout } from './checkout';
import {
  contentOf,
  type FileVersions,
  filterFiles,
  gitIn,
  listAsFound,
  parseRawList,
  RAW_LIST,
  readOpenVersions,
  STATUS,
  storeOpenVersions,
} from './file-versions';
import { putAside } from './put-aside';
import { findReworkedFiles } from './reworked-files';
import { isSubmodule, putSubmoduleBack } from './submodule-at-commit';
import { findTakenOver } from './taken-over-files';

const KEPT = 'Files that were left out of a chat’s work';

const NOTHING: FileVersions = new Map();
const isGone = (version = '') => /^0+ /.test(version);

async function listUntouched(
  worktree: string,
  carried: FileVersions,
  versions?: FileVersions,
): Promise<FileVersions> {
  const names = [...carried.keys()];
  const git = gitIn(worktree);
  const [open, staged, ignored] = await Promise.all([
    versions ?? readOpenVersions(worktree, names),
    git(['diff-index', '--cached', ...RAW_LIST, 'HEAD', '--']).then(parseRawList),
    // Git fails where it finds none.
    git(['check-ignore', '-z', '--stdin'], names).then(splitList, () => []),
  ]);
  const hidden = new Set(ignored);
  const isOwn = (name: string, version: string) =>
    version === carried.get(name) && (staged.get(name) ?? version) === version && !hidden.has(name);
  return filterFiles(open, isOwn);
}

/**
 * The user's own files in a worktree: they came along from the project's folder, lie open, and nobody has
 * changed them here. So do submodules that he has moved to another commit.
 */
export async function listOwnFiles(worktree: string): Promise<FileVersions> {
  if (!isMadeForConversation(worktree)) return NOTHING;
  const carried = await readCarriedChanges(worktree);
  return carried.size === 0 ? NOTHING : listUntouched(worktree, carried);
}

export interface OwnFile {
  /** As it lies in the worktree. */
  version: string;
  /** Its name and version when it came along. */
  origin: string;
  /** He has never committed it, and the agent has changed or moved it. */
  isReworked: boolean;
}

function* ownFilesInPieces(
  carried: FileVersions,
  untouched: FileVersions,
  reworked: ReadonlyMap<string, string>,
  versions: FileVersions,
): Pieces<Map<string, OwnFile>> {
  const found = new Map<string, OwnFile>();
  for (const [name, version] of untouched) {
    yield;
    found.set(name, { version, origin: originIn(carried, name), isReworked: false });
  }
  for (const [name, from] of reworked) {
    yield;
    const version = versions.get(name);
    if (version) found.set(name, { version, origin: originIn(carried, from), isReworked: true });
  }
  return found;
}

interface Open {
  versions: FileVersions;
  /** Those that the commit doesn't have. */
  added: ReadonlySet<string>;
}

function* openInPieces(
  entries: readonly string[],
  carried: FileVersions,
): Pieces<{ names: string[]; added: Set<string> }> {
  const names = [...carried.keys()];
  const added = new Set<string>();
  for (const entry of entries) {
    yield;
    const name = entry.slice(3);
    if (name.endsWith('/')) continue;
    if (!carried.has(name)) names.push(name);
    if (/^[?A]/.test(entry)) added.add(name);
  }
  return { names, added };
}

/** All that lies open, and whatever came along. */
async function readOpen(worktree: string, carried: FileVersions): Promise<Open> {
  const entries = await listOf(worktree, '--no-optional-locks', ...STATUS);
  const { names, added } = await inPieces(openInPieces(entries, carried));
  return { versions: await readOpenVersions(worktree, names), added };
}

async function findCarriedFiles(
  worktree: string,
  carried: FileVersions,
  open: Promise<Open>,
): Promise<Map<string, OwnFile>> {
  if (carried.size === 0) return new Map();
  const { versions, added } = await open;
  const untouched = await listUntouched(worktree, carried, versions);
  const isThere = (name: string) => untouched.has(name);
  const others = await filterFiles(versions, (name) => added.has(name) && !isThere(name));
  const reworked = await findReworkedFiles(worktree, carried, others, isThere);
  return inPieces(ownFilesInPieces(carried, untouched, reworked, versions));
}

/** Those that an agent has taken over from the project's other chats. */
async function findTakenFiles(
  worktree: string,
  carried: FileVersions,
  open: Promise<Open>,
): Promise<[name: string, file: OwnFile][]> {
  const taken = await findTakenOver({
    worktree,
    async readFiles() {
      const { versions, added } = await open;
      const others = await filterFiles(versions, (name) => !carried.has(name));
      return [...others].map(([name, version]) => ({
        name,
        content: contentOf(version),
        isNew: added.has(name),
      }));
    },
    async *readTexts(files) {
      for (const file of files) {
        // An agent may remove it just now.
        const read = () => readFile(pathIn(worktree, file.name), 'latin1').catch(() => '');
        if (isComparable(worktree, file.name)) yield [file, await read()];
      }
    },
    readBases: async () => ['HEAD'],
  });
  if (taken.size === 0) return [];
  const isTaken = (_name: string, version: string) => taken.has(contentOf(version));
  return [...(await filterFiles((await open).versions, isTaken))].map(([name, version]) => {
    const origin = taken.get(contentOf(version)) ?? '';
    return [name, { version, origin, isReworked: origin !== `${name}\n${version}` }];
  });
}

/** All that would go to others with a commit of the worktree and is the user's own, by its names. */
export async function findOwnFiles(worktree: string): Promise<ReadonlyMap<string, OwnFile>> {
  if (!isMadeForConversation(worktree)) return new Map();
  const carried = await readCarriedChanges(worktree);
  const open = readOpen(worktree, carried);
  const [own, taken] = await Promise.all([
    findCarriedFiles(worktree, carried, open),
    findTakenFiles(worktree, carried, open),
    open,
  ]);
  for (const [name, file] of taken) if (!own.has(name)) own.set(name, file);
  return own;
}

/** Those of which the project's folder no longer has the same. */
async function listLost(worktree: string, head: string, own: FileVersions): Promise<string[]> {
  const names = [...own.keys()];
  const originals = await findCheckout(worktree, worktree)
    .then(({ repoRoot }) => readOpenVersions(repoRoot, names, { commit: head }))
    .catch(() => NOTHING);
  return names.filter((name) => !isGone(own.get(name)) && originals.get(name) !== own.get(name));
}

/** What the project's folder doesn't have, and the commit in which git keeps it. */
export interface LeftOut {
  names: string[];
  commit: string;
}

/**
 * Takes the user's own files out of a worktree, as they were found there, so that nothing stays open of them.
 * What has no original any more is put aside; null for nothing.
 */
export async function removeOwnFiles(worktree: string, own: FileVersions): Promise<LeftOut | null> {
  const submodules = [...own].filter(([, version]) => isSubmodule(version));
  for (const [name] of submodules) await putSubmoduleBack(worktree, name);
  const files = new Map([...own].filter(([, version]) => !isSubmodule(version)));
  return files.size > 0 ? removeFiles(worktree, files) : null;
}

async function removeFiles(worktree: string, own: FileVersions): Promise<LeftOut | null> {
  const names = [...own.keys()];
  const git = gitIn(worktree);
  const head = await git(['rev-parse', '--verify', 'HEAD']);
  const staged = await git(['write-tree']);
  const { versions, tree: files } = await storeOpenVersions(worktree, names);
  if (names.some((name) => versions.get(name) !== own.get(name))) {
    throw new Error('The chat’s files have changed meanwhile. Try again.');
  }
  const lost = await listLost(worktree, head, own);
  const keep = async () => {
    const { tree } = await storeOpenVersions(worktree, lost);
    return putAside(git, { head, files: tree, staged: `${head}^{tree}` }, KEPT);
  };
  const kept = lost.length > 0 ? await keep() : null;
  try {
    await listAsFound(git, worktree, names);
    // Git itself refuses to touch a file that somebody changes just now.
    await git(['read-tree', '-m', '-u', files, head]);
  } catch (error) {
    await git(['read-tree', '--reset', staged]).catch(() => {});
    await kept?.takeBack().catch(() => {});
    throw error;
  }
  return kept && { names: lost, commit: kept.commit };
}
