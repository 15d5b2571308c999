import { existsSync, readdirSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, posix, sep } from 'node:path';
import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import {
  type PausableWork,
  runWithoutBlockingEventLoop,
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
  type CheckpointGitOptions,
  encodeGitPaths,
  getGitOutput,
  joinGitPath,
  runGitForCheckpoint,
} from '../checkpoints/checkpoint-git';

/** Maps the names of files to their modes and object IDs. Deleted files are included. */
export type FileVersions = ReadonlyMap<string, string>;

export const getContentId = (version = ''): string => version.slice(version.indexOf(' ') + 1);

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

/** Parses the output of `git diff --raw -z`, in which each file has two fields: its metadata and its name. */
function* parseRawDiff(output: string): PausableWork<FileVersions> {
  const versions = new Map<string, string>();
  let newVersion = '';
  for (const field of splitLazily(output, '\0')) {
    yield;
    if (newVersion) {
      versions.set(field, newVersion);
      newVersion = '';
    } else if (field) {
      const [_oldMode, newMode, _oldContent, newContent] = field.split(' ');
      newVersion = `${newMode} ${newContent}`;
    }
  }
  return versions;
}

export const parseFileVersions = (rawDiff: string): Promise<FileVersions> =>
  runWithoutBlockingEventLoop(parseRawDiff(rawDiff));

/** Returns the files for which `isIncluded` returns true. Runs in short steps, because there may be very many files. */
function* selectFiles<File>(
  files: ReadonlyMap<string, File>,
  isIncluded: (name: string, file: File) => boolean,
): PausableWork<ReadonlyMap<string, File>> {
  const selected = new Map<string, File>();
  for (const [name, file] of files) {
    yield;
    if (isIncluded(name, file)) selected.set(name, file);
  }
  return selected;
}

export const filterFiles = <File>(
  files: ReadonlyMap<string, File>,
  isIncluded: (name: string, file: File) => boolean,
): Promise<ReadonlyMap<string, File>> =>
  runWithoutBlockingEventLoop(selectFiles(files, isIncluded));

function* encodePaths(names: readonly string[]): PausableWork<Uint8Array> {
  const parts: Uint8Array[] = [];
  for (const chunk of splitIntoChunks(names)) {
    parts.push(encodeGitPaths(chunk));
    yield;
  }
  return Buffer.concat(parts);
}

export type Git = (args: readonly string[], names?: readonly string[]) => Promise<string>;

export const gitIn =
  (folder: string, options: CheckpointGitOptions = { timeoutMs: GIT_HOOK_TIMEOUT_MS }): Git =>
  async (args, names) => {
    const stdin = names && (await runWithoutBlockingEventLoop(encodePaths(names)));
    const answer = await getGitOutput(runGitForCheckpoint(args, folder, { ...options, stdin }));
    // Lets the event loop handle other events before the output is processed, which can take long.
    await yieldToEventLoop();
    return answer.replace(/\n$/, '');
  };

const SEPARATOR = Buffer.from(sep);

/**
 * Returns whether there is a folder with files at this path. Returns false for a nested repository or an empty folder,
 * because git treats these as a single entry.
 */
function isFolderOfFiles(path: Buffer): boolean {
  // A separator at the end of the path makes `existsSync` return false for files, which excludes them quickly.
  if (!existsSync(Buffer.concat([path, SEPARATOR])) || !readFileStatusSync(path)?.isDirectory()) {
    return false;
  }
  const names = readdirSync(path);
  return names.length > 0 && !names.includes('.git');
}

/**
 * Returns the files that are gone, because a folder has taken their place, or because one of their parent folders has
 * become a file or link.
 */
function* findGone(folder: string, names: readonly string[]): PausableWork<ReadonlySet<string>> {
  /**
   * The parent folders that were already checked. The value is true if the folder, or one above it, was replaced with a
   * file or link.
   */
  const results = new Map<string, boolean>();
  const isParentReplaced = (name: string): boolean => {
    const parent = posix.dirname(name);
    if (parent === '.') return false;
    const knownResult = results.get(parent);
    if (knownResult !== undefined) return knownResult;
    const result =
      isParentReplaced(parent) ||
      readFileStatusSync(joinGitPath(folder, parent))?.isDirectory() === false;
    results.set(parent, result);
    return result;
  };
  const gone = new Set<string>();
  for (const name of names) {
    if (isParentReplaced(name) || isFolderOfFiles(joinGitPath(folder, name))) gone.add(name);
    yield;
  }
  return gone;
}

/** Returns the staged versions of files that differ from both the last commit and the given versions on disk. */
export async function findDifferingStagedVersions(
  git: Git,
  head: string,
  stagedTree: string,
  versionsOnDisk: FileVersions,
): Promise<FileVersions> {
  const stagedChanges = await git(['diff-tree', '-r', ...RAW_LIST, head, stagedTree]);
  const stagedVersions = await parseFileVersions(stagedChanges);
  return filterFiles(stagedVersions, (name, version) => versionsOnDisk.get(name) !== version);
}

/** Updates the index entries of these files to match the folder. Removes the entries of files that no longer exist. */
export async function updateIndexFromFolder(
  git: Git,
  folder: string,
  names: readonly string[],
  flags: readonly string[] = [],
): Promise<void> {
  const gone = await runWithoutBlockingEventLoop(findGone(folder, names));
  if (gone.size > 0) await git(['update-index', '--force-remove', '-z', '--stdin'], [...gone]);
  // Sorts the paths, because a path that was a file and is now a folder must come before the paths inside that folder.
  const existingNames = names.filter((name) => !gone.has(name)).sort();
  await git(
    ['update-index', ...flags, '--add', '--replace', '--remove', '-z', '--stdin'],
    existingNames,
  );
}

/** The commit of a new worktree, and a promise that is fulfilled when all files are copied. */
export interface WorktreeCopyProgress {
  commit: string;
  whenCopied?: Promise<void>;
  /**
   * Files of the commit that aren't copied to the worktree, because the user has deleted them or removed them from git.
   */
  omittedFiles?: ReadonlySet<string>;
}

/**
 * Compares files in a folder with a commit. Uses a temporary index, so that the user's own one stays unchanged. With
 * `isStoring`, also stores the files as git objects and creates a tree with them.
 */
async function compareWithCommit(
  folder: string,
  names: readonly string[],
  isStoring: boolean,
  { commit, whenCopied }: WorktreeCopyProgress = { commit: 'HEAD' },
): Promise<{ versions: FileVersions; tree: string }> {
  const temporaryFolder = await mkdtemp(join(tmpdir(), 'files-'));
  const variables = {
    ...isolatedFromInheritedRepository(),
    GIT_INDEX_FILE: join(temporaryFolder, 'index'),
  };
  // If the objects aren't stored, disables compression, which is slow for large files and not needed for an ID.
  const env = isStoring
    ? variables
    : withGitSettings(variables, [{ key: 'pack.compression', value: '0' }]);
  const git = gitIn(folder, { env });
  try {
    await git(['read-tree', commit]);
    await whenCopied;
    await updateIndexFromFolder(git, folder, names, isStoring ? [] : ['--info-only']);
    const differences = await git(['diff-index', '--cached', ...RAW_LIST, commit, '--']);
    const versions = await parseFileVersions(differences);
    const tree = isStoring ? await git(['write-tree']) : '';
    return { versions, tree };
  } finally {
    await rm(temporaryFolder, { recursive: true, force: true });
  }
}

/** Returns the current versions of the given files. Leaves out those that are the same as in the folder's commit. */
export async function readVersionsOfUncommittedFiles(
  folder: string,
  fileNames: readonly string[],
  copyProgress?: WorktreeCopyProgress,
): Promise<FileVersions> {
  if (fileNames.length === 0) return new Map();
  const { versions } = await compareWithCommit(folder, fileNames, false, copyProgress);
  return versions;
}

export const storeUncommittedFilesAsGitObjects = (
  folder: string,
  fileNames: readonly string[],
): Promise<{ versions: FileVersions; tree: string }> => compareWithCommit(folder, fileNames, true);
