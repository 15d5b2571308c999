import { existsSync, readdirSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, posix, sep } from 'node:path';
import { setImmediate as letOthersGoOn } from 'node:timers/promises';
import {
  type PausableWork,
  runWithoutBlocking,
  splitIntoChunks,
  splitLazily,
} from '../../../../../../base/common/pausable-work';
import { readFileStatusSync } from '../../../../../../base/node/file-status';
import {
  GIT_HOOK_TIMEOUT_MS,
  isolatedFromInheritedRepository,
  withGitSettings,
} from '../../../../../../base/node/git';
import {
  answerOf,
  type CheckpointGitOptions,
  pathIn,
  pathInput,
  runCheckpointGit,
} from '../checkpoints/checkpoint-git';

/** Maps the names of files to their modes and content IDs. Deleted files are included. */
export type FileVersions = ReadonlyMap<string, string>;

export const contentOf = (version = ''): string => version.slice(version.indexOf(' ') + 1);

/** Git arguments that list all uncommitted changes. */
export const STATUS = [
  'status',
  '--porcelain',
  '-z',
  '-uall',
  '--no-renames',
  '--ignore-submodules=all',
];

/** Git options that list the differences between two states. */
export const RAW_LIST = ['--raw', '--no-renames', '--no-abbrev', '-z'];

function* parseRawDiff(output: string): PausableWork<FileVersions> {
  const versions = new Map<string, string>();
  let details = '';
  for (const field of splitLazily(output, '\0')) {
    yield;
    if (details) {
      const [, mode, , content] = details.split(' ');
      versions.set(field, `${mode} ${content}`);
    }
    details = details ? '' : field;
  }
  return versions;
}

export const parseRawList = (output: string): Promise<FileVersions> =>
  runWithoutBlocking(parseRawDiff(output));

/** Returns the files for which `isIncluded` returns true. Runs in short steps, because there may be very many files. */
function* selectFiles<File>(
  files: ReadonlyMap<string, File>,
  isIncluded: (name: string, file: File) => boolean,
): PausableWork<ReadonlyMap<string, File>> {
  const found = new Map<string, File>();
  for (const [name, file] of files) {
    yield;
    if (isIncluded(name, file)) found.set(name, file);
  }
  return found;
}

export const filterFiles = <File>(
  files: ReadonlyMap<string, File>,
  isIncluded: (name: string, file: File) => boolean,
): Promise<ReadonlyMap<string, File>> => runWithoutBlocking(selectFiles(files, isIncluded));

function* encodePaths(names: readonly string[]): PausableWork<Uint8Array> {
  const parts: Uint8Array[] = [];
  for (const some of splitIntoChunks(names)) {
    parts.push(pathInput(some));
    yield;
  }
  return Buffer.concat(parts);
}

export type Git = (args: readonly string[], names?: readonly string[]) => Promise<string>;

/**
 * Returns a function that runs git in a folder. File names are Latin-1 strings, and are sent to git's standard input.
 */
export const gitIn =
  (folder: string, options: CheckpointGitOptions = { timeoutMs: GIT_HOOK_TIMEOUT_MS }): Git =>
  async (args, names) => {
    const stdin = names && (await runWithoutBlocking(encodePaths(names)));
    const answer = await answerOf(runCheckpointGit(args, folder, { ...options, stdin }));
    // Lets this process handle other events before a long output is processed.
    await letOthersGoOn();
    return answer.replace(/\n$/, '');
  };

const SEPARATOR = Buffer.from(sep);

/**
 * Returns whether there is a folder with files at this path. Returns false for a nested repository or an empty folder,
 * because git treats these as a single entry.
 */
function isFolderOfFiles(path: Buffer): boolean {
  // This check is fast, and is enough for nearly all paths, because they are files.
  if (!existsSync(Buffer.concat([path, SEPARATOR])) || !readFileStatusSync(path)?.isDirectory()) {
    return false;
  }
  const names = readdirSync(path);
  return names.length > 0 && !names.includes('.git');
}

/**
 * Returns for each file whether it was replaced: by a folder, or because one of its parent folders has become a file or
 * link.
 */
function* findGone(folder: string, names: readonly string[]): PausableWork<boolean[]> {
  const replaced = new Map<string, boolean>();
  const isUnderReplaced = (name: string): boolean => {
    const above = posix.dirname(name);
    if (above === '.') return false;
    const known = replaced.get(above);
    if (known !== undefined) return known;
    const isReplaced =
      isUnderReplaced(above) || readFileStatusSync(pathIn(folder, above))?.isDirectory() === false;
    replaced.set(above, isReplaced);
    return isReplaced;
  };
  const areGone: boolean[] = [];
  for (const name of names) {
    areGone.push(isUnderReplaced(name) || isFolderOfFiles(pathIn(folder, name)));
    yield undefined;
  }
  return areGone;
}

/** Updates the entries of these files in git's index to match the folder. Removes files that no longer exist. */
export async function listAsFound(
  git: Git,
  folder: string,
  names: readonly string[],
  flags: readonly string[] = [],
): Promise<void> {
  const areGone = await runWithoutBlocking(findGone(folder, names));
  const gone = names.filter((_, place) => areGone[place]);
  if (gone.length > 0) await git(['update-index', '--force-remove', '-z', '--stdin'], gone);
  // After a file was replaced by a folder, its own path must come before those of the files in the folder.
  const found = names.filter((_, place) => !areGone[place]).sort();
  await git(['update-index', ...flags, '--add', '--replace', '--remove', '-z', '--stdin'], found);
}

/** The commit of a new worktree, and a promise that is fulfilled when all files are copied. */
export interface Arrival {
  commit: string;
  whenThere?: Promise<void>;
  /**
   * Files of the commit that aren't copied to the worktree, because the user has deleted them or removed them from git.
   */
  gone?: ReadonlySet<string>;
}

/** Compares files in a folder with a commit. Uses a temporary index, so that the user's own one stays unchanged. */
async function compareWithCommit<Seen>(
  folder: string,
  names: readonly string[],
  isStoring: boolean,
  look: (git: Git, versions: FileVersions) => Promise<Seen>,
  { commit, whenThere }: Arrival = { commit: 'HEAD' },
): Promise<Seen> {
  const place = await mkdtemp(join(tmpdir(), 'files-'));
  const own = { ...isolatedFromInheritedRepository(), GIT_INDEX_FILE: join(place, 'index') };
  // Disables compression, which takes long for large files and isn't needed to compute an ID.
  const env = isStoring ? own : withGitSettings(own, [{ key: 'pack.compression', value: '0' }]);
  const git = gitIn(folder, { env });
  try {
    await git(['read-tree', commit]);
    await whenThere;
    await listAsFound(git, folder, names, isStoring ? [] : ['--info-only']);
    return await look(
      git,
      await parseRawList(await git(['diff-index', '--cached', ...RAW_LIST, commit, '--'])),
    );
  } finally {
    await rm(place, { recursive: true, force: true });
  }
}

/** Returns the current versions of the given files. Leaves out those that are the same as in the folder's commit. */
export const readOpenVersions = async (
  folder: string,
  names: readonly string[],
  pendingFiles?: Arrival,
): Promise<FileVersions> =>
  names.length > 0
    ? compareWithCommit(folder, names, false, async (_git, versions) => versions, pendingFiles)
    : new Map();

/**
 * Stores the changed files as git objects. Returns their versions, and the ID of a tree that contains the commit's
 * files with these changes.
 */
export const storeOpenVersions = (
  folder: string,
  names: readonly string[],
): Promise<{ versions: FileVersions; tree: string }> =>
  compareWithCommit(folder, names, true, async (git, versions) => ({
    versions,
    tree: await git(['write-tree']),
  }));
