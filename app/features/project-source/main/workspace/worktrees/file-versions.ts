import { existsSync, readdirSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, posix, sep } from 'node:path';
import { setImmediate as letOthersGoOn } from 'node:timers/promises';
import {
  type PausableWork,
  runWithPauses,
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

/** The mode and content ID of each file, by its name. A deleted file has a version, too. */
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
  runWithPauses(parseRawDiff(output));

/** Returns the files for which `isMeant` returns true. Runs in steps, because there may be very many files. */
function* selectFiles<File>(
  files: ReadonlyMap<string, File>,
  isMeant: (name: string, file: File) => boolean,
): PausableWork<ReadonlyMap<string, File>> {
  const found = new Map<string, File>();
  for (const [name, file] of files) {
    yield;
    if (isMeant(name, file)) found.set(name, file);
  }
  return found;
}

export const filterFiles = <File>(
  files: ReadonlyMap<string, File>,
  isMeant: (name: string, file: File) => boolean,
): Promise<ReadonlyMap<string, File>> => runWithPauses(selectFiles(files, isMeant));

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
 * Returns a function that runs git in a folder. File names are strings of bytes, and are sent to git's standard input.
 */
export const gitIn =
  (folder: string, options: CheckpointGitOptions = { timeoutMs: GIT_HOOK_TIMEOUT_MS }): Git =>
  async (args, names) => {
    const stdin = names && (await runWithPauses(encodePaths(names)));
    const answer = await answerOf(runCheckpointGit(args, folder, { ...options, stdin }));
    // Lets other work continue between receiving a long output and processing it.
    await letOthersGoOn();
    return answer.replace(/\n$/, '');
  };

const SEPARATOR = Buffer.from(sep);

/**
 * Returns whether a folder with files is at the path. Repositories don't count, nor do the empty folders of missing
 * ones, because git lists each of them as a single entry.
 */
function isFolderOfFiles(path: Buffer): boolean {
  // Checked first, because nearly all paths are files, and a full status of each would be slow.
  if (!existsSync(Buffer.concat([path, SEPARATOR])) || !readFileStatusSync(path)?.isDirectory()) {
    return false;
  }
  const names = readdirSync(path);
  return names.length > 0 && !names.includes('.git');
}

/**
 * Returns for each name whether its file is gone because there is a folder in its place, or a link or file in place of
 * one of its parent folders.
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

/** Updates git's index for the given files to match the folder. Files that are gone are removed from it. */
export async function listAsFound(
  git: Git,
  folder: string,
  names: readonly string[],
  flags: readonly string[] = [],
): Promise<void> {
  const areGone = await runWithPauses(findGone(folder, names));
  const gone = names.filter((_, place) => areGone[place]);
  if (gone.length > 0) await git(['update-index', '--force-remove', '-z', '--stdin'], gone);
  // Sorted, so that a path that has changed from a file to a folder comes before the files in that folder.
  const found = names.filter((_, place) => !areGone[place]).sort();
  await git(['update-index', ...flags, '--add', '--replace', '--remove', '-z', '--stdin'], found);
}

/** The commit of a new worktree, and when all its files are there. */
export interface Arrival {
  commit: string;
  whenThere?: Promise<void>;
  /** Files of the commit that the worktree doesn't get, because the user has deleted them or stopped tracking them. */
  gone?: ReadonlySet<string>;
}

/** Compares files in a folder with a commit, by means of a temporary index. Git's own index isn't changed. */
async function compareWithCommit<Seen>(
  folder: string,
  names: readonly string[],
  isStoring: boolean,
  look: (git: Git, versions: FileVersions) => Promise<Seen>,
  { commit, whenThere }: Arrival = { commit: 'HEAD' },
): Promise<Seen> {
  const place = await mkdtemp(join(tmpdir(), 'files-'));
  const own = { ...isolatedFromInheritedRepository(), GIT_INDEX_FILE: join(place, 'index') };
  // Without this setting, git compresses even a file of several gigabytes only to compute its ID.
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

/** Returns the versions of those files that differ from the folder's commit. */
export const readOpenVersions = async (
  folder: string,
  names: readonly string[],
  arrival?: Arrival,
): Promise<FileVersions> =>
  names.length > 0
    ? compareWithCommit(folder, names, false, async (_git, versions) => versions, arrival)
    : new Map();

/**
 * Stores the changed files in git. Returns their versions, and the ID of a tree with the commit's files and these
 * changes.
 */
export const storeOpenVersions = (
  folder: string,
  names: readonly string[],
): Promise<{ versions: FileVersions; tree: string }> =>
  compareWithCommit(folder, names, true, async (git, versions) => ({
    versions,
    tree: await git(['write-tree']),
  }));
