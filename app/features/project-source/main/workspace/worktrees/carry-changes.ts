import { constants } from 'node:fs';
import { copyFile, mkdir, readlink, rm, symlink, unlink } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import { dirname, join } from 'node:path';
import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { mapWithConcurrency } from '../../../../../../base/common/map-with-concurrency';
import {
  type PausableWork,
  runWithoutBlockingEventLoop,
} from '../../../../../../base/common/pausable-work';
import { succeeds } from '../../../../../../base/common/succeeds';
import { isNotFoundError, readFileStatusSync } from '../../../../../../base/node/file-status';
import {
  fetchSubmoduleCommitIfMissing,
  findGitFolder,
  GIT_HOOK_TIMEOUT_MS,
  getNameOfUnfinishedGitOperation,
  hasGitEntry,
  runGitCommand,
  splitAtNul,
  wasSubmoduleCommitEverReferenced,
} from '../../../../../../base/node/git';
import { readFileIfPresent } from '../../../../../../base/node/private-file';
import { statusRecordsInPieces } from '../../publishing/status-records';
import { recordUserChangesInCopiedSubmodule } from '../../publishing/submodule-changes';
import { decodeGitPath, joinGitPath } from '../checkpoints/checkpoint-git';
import { run } from '../run-command';

const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;
const FILES_AT_ONCE = 16;

/**
 * Runs git and returns its output as a Latin-1 string, because file names may contain bytes that aren't valid UTF-8.
 */
async function readGitOutput(folder: string, ...args: string[]): Promise<string> {
  const result = await runGitCommand(args, folder, {
    env: { ...process.env, GIT_OPTIONAL_LOCKS: '0' },
    maxBuffer: MAX_OUTPUT_BYTES,
    encoding: 'latin1',
  });
  // Lets the event loop handle other events before the output is processed, which can take long.
  await yieldToEventLoop();
  if (result.code === 0) return result.stdout;
  throw new Error(result.stderr.trim() || 'Could not read the project files.');
}

export const readPathsFromGitOutput = async (
  folder: string,
  ...gitArguments: string[]
): Promise<string[]> => splitAtNul(await readGitOutput(folder, ...gitArguments));

const folderOf = (path: Buffer) => Buffer.from(dirname(path.toString('latin1')), 'latin1');

/**
 * Deletes a file, link or folder. The target of a link isn't changed. Returns whether the entry was a file or a link.
 */
async function removeEntry(path: Buffer): Promise<boolean> {
  const wasFile = await succeeds(unlink(path));
  if (!wasFile) await rm(path, { recursive: true, force: true });
  return wasFile;
}

/** Copies a file or symbolic link, and replaces what is in its place. */
async function copyEntry(source: Buffer, target: Buffer): Promise<void> {
  const wasFile = await removeEntry(target);
  const status = readFileStatusSync(source);
  if (!status) return;
  if (!wasFile) await mkdir(folderOf(target), { recursive: true });
  try {
    if (status.isSymbolicLink()) await symlink(await readlink(source, 'buffer'), target);
    else if (status.isFile()) await copyFile(source, target, constants.COPYFILE_FICLONE);
  } catch (error) {
    // Ignores the error if the file has just disappeared, because it may have been an editor's temporary file.
    if (!isNotFoundError(error) || readFileStatusSync(source)) throw error;
  }
}

/** The number of operations that are checking out files, or are about to. */
let runningCheckouts = 0;

/**
 * Runs an operation that checks out files. If several of these operations run at the same time, each of them uses fewer
 * processor cores.
 */
export async function runCheckoutWithLimitedCores<Result>(
  operation: () => Promise<Result>,
): Promise<Result> {
  runningCheckouts += 1;
  try {
    return await operation();
  } finally {
    runningCheckouts -= 1;
  }
}

/** Returns the number of git checkout workers. Never two, because two aren't faster than one. */
function countWorkers(): number {
  const share = Math.floor(availableParallelism() / Math.max(runningCheckouts, 1));
  return share > 2 ? share : 1;
}

/** Checks out the files of a commit in a worktree. Overwrites all changes to these files. */
export const checkOutFiles = (worktree: string, commit = 'HEAD'): Promise<string> =>
  run(
    'git',
    [
      '-c',
      `checkout.workers=${countWorkers()}`,
      'reset',
      '--hard',
      '--quiet',
      '--no-recurse-submodules',
      commit,
      '--',
    ],
    worktree,
    // Allows more time, because git may have to download large files.
    GIT_HOOK_TIMEOUT_MS,
  );

interface IndexEntry {
  /** The path as a Latin-1 string, like all output of git in this file. */
  name: string;
  commit: string;
  isSubmodule: boolean;
  isConflicted: boolean;
}

const SUBMODULE_MODE = '160000';

/** Parses an entry of `git ls-files --stage`: the mode, the object ID, the stage, a tab and the path. */
function parseIndexEntry(entry: string): IndexEntry {
  const tab = entry.indexOf('\t');
  const [mode, commit = '', stage] = entry.slice(0, tab).split(' ');
  return {
    name: entry.slice(tab + 1),
    commit,
    isSubmodule: mode === SUBMODULE_MODE,
    isConflicted: stage !== '0',
  };
}

async function listSubmodulesAndConflicts(folder: string): Promise<IndexEntry[]> {
  const entries = await readPathsFromGitOutput(folder, 'ls-files', '-z', '--stage');
  const isSubmoduleOrConflict = (entry: string) => {
    const stage = entry[entry.indexOf('\t') - 1];
    return entry.startsWith(SUBMODULE_MODE) || stage !== '0';
  };
  return entries.filter(isSubmoduleOrConflict).map(parseIndexEntry);
}

const getSubmoduleFolder = (checkout: string, { name }: IndexEntry): string =>
  join(checkout, decodeGitPath(name));

/**
 * Adds a submodule to a worktree, as a linked worktree of the project folder's submodule. This needs no network, and
 * the submodule's commits remain when the worktree is deleted. Returns false if the project folder's submodule was
 * never cloned.
 */
async function addSubmodule(source: string, target: string, commit: string): Promise<boolean> {
  if (!hasGitEntry(source)) return false;
  // If `core.worktree` stayed set, all worktrees would share one submodule folder. Pass `--work-tree=.` because git
  // fails if the setting names a missing folder.
  const unset = ['--work-tree=.', 'config', '--unset', 'core.worktree'];
  await run('git', unset, source).catch(() => {});
  const add = ['worktree', 'add', '--force', '--detach', '--no-checkout', target, commit];
  try {
    await run('git', add, source);
  } catch (error) {
    console.warn(`The submodule in ${source} could not be added to the worktree:`, error);
    return false;
  }
  await checkOutFiles(target);
  return true;
}

/** Adds the submodules of a new worktree, at the commits that the project's commit refers to. */
export async function addSubmodulesToWorktree(
  sourceCheckout: string,
  worktree: string,
): Promise<void> {
  for (const entry of await listSubmodulesAndConflicts(worktree)) {
    if (!entry.isSubmodule) continue;
    const source = getSubmoduleFolder(sourceCheckout, entry);
    const target = getSubmoduleFolder(worktree, entry);
    const isAdded = await addSubmodule(source, target, entry.commit);
    if (isAdded) await addSubmodulesToWorktree(source, target);
  }
}

/** Repairs the links between a worktree's submodules and their repositories after the project was moved. */
export async function repairSubmoduleLinks(
  sourceCheckout: string,
  worktree: string,
): Promise<void> {
  for (const entry of await listSubmodulesAndConflicts(worktree)) {
    const source = getSubmoduleFolder(sourceCheckout, entry);
    const target = getSubmoduleFolder(worktree, entry);
    if (!entry.isSubmodule || !hasGitEntry(source) || !hasGitEntry(target)) continue;
    await run('git', ['worktree', 'repair', target], source);
    await repairSubmoduleLinks(source, target);
  }
}

/** Returns whether the submodule is at a commit that an earlier version of the project refers to. */
async function isAtFormerCommit(
  project: string,
  { name }: IndexEntry,
  folder: string,
): Promise<boolean> {
  const commit = await run('git', ['rev-parse', '--verify', 'HEAD'], folder).catch(() => '');
  return Boolean(commit) && wasSubmoduleCommitEverReferenced(project, decodeGitPath(name), commit);
}

/**
 * Returns whether a submodule's checkout is only outdated, for example because `git pull` doesn't update submodules.
 * Such a submodule must not count as changed by the user. Otherwise, a commit in the project could set the submodule
 * back to its old commit.
 */
async function isOnlyOutdated(
  project: string,
  entry: IndexEntry,
  folder: string,
): Promise<boolean> {
  const changes = await readPathsFromGitOutput(folder, 'status', '--porcelain', '-z');
  if (changes.length > 0) return false;
  const hasNewCommit = await fetchSubmoduleCommitIfMissing(folder, entry.commit);
  if (hasNewCommit) {
    const isAncestor = ['merge-base', '--is-ancestor', 'HEAD', entry.commit];
    if (await succeeds(run('git', isAncestor, folder))) return true;
  }
  return isAtFormerCommit(project, entry, folder);
}

/** The uncommitted changes of a checkout. */
export interface UncommittedFiles {
  commit: string;
  gone: string[];
  toCopy: string[];
  added: string[];
  submodules: IndexEntry[];
}

async function listFilesOfUnfinishedOperation(source: string): Promise<Set<string>> {
  const gitFolder = findGitFolder(source) ?? '';
  const readCommits = async (name: string) => {
    const text = await readFileIfPresent(join(gitFolder, name));
    return (text ?? '').split('\n').filter(Boolean);
  };
  const mergedCommits = await readCommits('MERGE_HEAD');
  const pickedCommits = [
    ...(await readCommits('CHERRY_PICK_HEAD')),
    ...(await readCommits('REVERT_HEAD')),
  ];
  // Reads `REBASE_HEAD` only during a rebase, because the file may be left over from an earlier rebase.
  if (getNameOfUnfinishedGitOperation(source) === 'rebase') {
    pickedCommits.push(...(await readCommits('REBASE_HEAD')));
  }

  const options = ['--name-only', '--no-renames', '--no-relative', '-z'];
  const listMergedFiles = async (commit: string) => {
    try {
      return await readPathsFromGitOutput(source, 'diff', ...options, `HEAD...${commit}`, '--');
    } catch {
      // Without a common ancestor there is nothing to diff against, so list all files of `commit`.
      return readPathsFromGitOutput(source, 'ls-tree', '-r', '--name-only', '-z', commit);
    }
  };
  const listFilesOfCommit = (commit: string) =>
    readPathsFromGitOutput(
      source,
      'diff-tree',
      '--root',
      '-m',
      '-r',
      '--no-commit-id',
      ...options,
      commit,
    );
  const lists = await Promise.all([
    ...mergedCommits.map(listMergedFiles),
    ...pickedCommits.map(listFilesOfCommit),
  ]);
  return new Set(lists.flat());
}

const STATUS = [
  'status',
  '--porcelain=v2',
  '-z',
  '--branch',
  '--no-ahead-behind',
  '--no-renames',
  '--untracked-files=all',
  '--ignore-submodules=all',
];

function* classifyUncommittedFiles(
  status: string,
  unfinished: ReadonlySet<string>,
): PausableWork<Omit<UncommittedFiles, 'submodules'>> {
  const { headers, files } = yield* statusRecordsInPieces(status);
  const gone: string[] = [];
  const toCopy: string[] = [];
  const added: string[] = [];
  for (const { kind, codes, path } of files) {
    yield;
    const isUntracked = kind === 'untracked';
    const isNestedRepository = isUntracked && path.endsWith('/');
    const isDeleted = codes === 'D.' || codes.endsWith('D');
    if (kind === 'changed' && !unfinished.has(path)) {
      if (isDeleted) gone.push(path);
      else toCopy.push(path);
    }
    if (isUntracked && !isNestedRepository) toCopy.push(path);
    if (isUntracked || codes.includes('A')) added.push(path);
  }
  return { commit: headers.get('branch.oid') ?? '', gone, toCopy, added };
}

/**
 * Lists the uncommitted changes of a checkout that can be copied. Leaves out ignored files, conflicts, files of an
 * unfinished operation, and nested repositories that aren't submodules.
 */
export async function listUncommittedFiles(checkout: string): Promise<UncommittedFiles> {
  const [status, index, unfinished] = await Promise.all([
    readGitOutput(checkout, ...STATUS),
    listSubmodulesAndConflicts(checkout),
    listFilesOfUnfinishedOperation(checkout),
  ]);
  return {
    ...(await runWithoutBlockingEventLoop(classifyUncommittedFiles(status, unfinished))),
    submodules: index.filter(({ isSubmodule, isConflicted }) => isSubmodule && !isConflicted),
  };
}

/** Adds a submodule to a new worktree, including its uncommitted changes. */
async function copySubmodule(
  sourceCheckout: string,
  worktree: string,
  entry: IndexEntry,
): Promise<void> {
  const source = getSubmoduleFolder(sourceCheckout, entry);
  const target = getSubmoduleFolder(worktree, entry);
  if (!hasGitEntry(source)) return;
  if (await isOnlyOutdated(sourceCheckout, entry, source)) {
    const isAdded = await addSubmodule(source, target, entry.commit);
    if (isAdded) await addSubmodulesToWorktree(source, target);
    return;
  }
  const changes = await listUncommittedFiles(source);
  const isAdded = await addSubmodule(source, target, changes.commit);
  if (!isAdded) return;
  await copyUncommittedFiles(source, target, changes);
  await recordUserChangesInCopiedSubmodule(source, target).catch((error) =>
    console.warn(
      `Failed to record the user as the author of the changes copied to ${target}:`,
      error,
    ),
  );
}

/**
 * Copies the uncommitted changes of a checkout to a new worktree. Git doesn't list files that are reached through a
 * symbolic link, so no file outside these two folders can be changed.
 */
export async function copyUncommittedFiles(
  sourceCheckout: string,
  worktree: string,
  { gone, toCopy, submodules }: Omit<UncommittedFiles, 'commit' | 'added'>,
): Promise<void> {
  // Deletes files first, because a new folder may have the name of a deleted file.
  await mapWithConcurrency(FILES_AT_ONCE, gone, (path) => removeEntry(joinGitPath(worktree, path)));
  await mapWithConcurrency(FILES_AT_ONCE, toCopy, (path) =>
    copyEntry(joinGitPath(sourceCheckout, path), joinGitPath(worktree, path)),
  );
  for (const entry of submodules) await copySubmodule(sourceCheckout, worktree, entry);
}
