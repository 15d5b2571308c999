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

/** Mode and content of files, by name. That a file is gone is a version, too. */
export type FileVersions = ReadonlyMap<string, string>;

export const contentOf = (version = ''): string => version.slice(version.indexOf(' ') + 1);

/** How git lists all that lies open. */
export const STATUS = [
  'status',
  '--porcelain',
  '-z',
  '-uall',
  '--no-renames',
  '--ignore-submodules=all',
];

/** How git lists what differs between two states. */
export const RAW_LIST = ['--raw', '--no-renames', '--no-abbrev', '-z'];

function* rawListInPieces(output: string): PausableWork<FileVersions> {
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
  runWithPauses(rawListInPieces(output));

/** Those of the files that the test lets through, which may be very many. */
function* filesThat<File>(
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
): Promise<ReadonlyMap<string, File>> => runWithPauses(filesThat(files, isMeant));

function* pathInputInPieces(names: readonly string[]): PausableWork<Uint8Array> {
  const parts: Uint8Array[] = [];
  for (const some of splitIntoChunks(names)) {
    parts.push(pathInput(some));
    yield;
  }
  return Buffer.concat(parts);
}

export type Git = (args: readonly string[], names?: readonly string[]) => Promise<string>;

/** Names are bytes here, and go to git by its input. */
export const gitIn =
  (folder: string, options: CheckpointGitOptions = { timeoutMs: GIT_HOOK_TIMEOUT_MS }): Git =>
  async (args, names) => {
    const stdin = names && (await runWithPauses(pathInputInPieces(names)));
    const answer = await answerOf(runCheckpointGit(args, folder, { ...options, stdin }));
    // A long one has taken its time already, and whoever reads it takes some more.
    await letOthersGoOn();
    return answer.replace(/\n$/, '');
  };

const SEPARATOR = Buffer.from(sep);

/** A repository is listed as one thing, and of one that isn't there its empty folder. */
function isFolderOfFiles(path: Buffer): boolean {
  // Nearly all are files, and the whole status of each is much to clear away.
  if (!existsSync(Buffer.concat([path, SEPARATOR])) || !readFileStatusSync(path)?.isDirectory()) {
    return false;
  }
  const names = readdirSync(path);
  return names.length > 0 && !names.includes('.git');
}

/** Tells of each name whether it lies below a link or a file by now, or is a folder: then nothing of it is left. */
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

/** Puts files into git's list as they lie in the folder, and takes out those that are gone. */
export async function listAsFound(
  git: Git,
  folder: string,
  names: readonly string[],
  flags: readonly string[] = [],
): Promise<void> {
  const areGone = await runWithPauses(findGone(folder, names));
  const gone = names.filter((_, place) => areGone[place]);
  if (gone.length > 0) await git(['update-index', '--force-remove', '-z', '--stdin'], gone);
  // What was a file and is a folder comes before what is in it.
  const found = names.filter((_, place) => !areGone[place]).sort();
  await git(['update-index', ...flags, '--add', '--replace', '--remove', '-z', '--stdin'], found);
}

/** A fresh worktree's commit, and when it has all its files. */
export interface Arrival {
  commit: string;
  whenThere?: Promise<void>;
  /** The files of the commit that the worktree doesn't get, as the user has deleted them or stopped tracking them. */
  gone?: ReadonlySet<string>;
}

/** Lists the files as they lie in a folder beside those of its commit; git's own list stays as it is. */
async function withFilesOf<Seen>(
  folder: string,
  names: readonly string[],
  isStoring: boolean,
  look: (git: Git, versions: FileVersions) => Promise<Seen>,
  { commit, whenThere }: Arrival = { commit: 'HEAD' },
): Promise<Seen> {
  const place = await mkdtemp(join(tmpdir(), 'files-'));
  const own = { ...isolatedFromInheritedRepository(), GIT_INDEX_FILE: join(place, 'index') };
  // Git compresses a file of gigabytes also where it only wants to know its name.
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

/** Of these files, the versions that differ from the folder's commit. */
export const readOpenVersions = async (
  folder: string,
  names: readonly string[],
  arrival?: Arrival,
): Promise<FileVersions> =>
  names.length > 0
    ? withFilesOf(folder, names, false, async (_git, versions) => versions, arrival)
    : new Map();

/** The versions that differ, and the commit's files with these in their place, as a tree that git has. */
export const storeOpenVersions = (
  folder: string,
  names: readonly string[],
): Promise<{ versions: FileVersions; tree: string }> =>
  withFilesOf(folder, names, true, async (git, versions) => ({
    versions,
    tree: await git(['write-tree']),
  }));
