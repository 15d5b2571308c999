import { constants } from 'node:fs';
import { copyFile, mkdir, readlink, rm, symlink, unlink } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import { dirname, join } from 'node:path';
import { setImmediate as letOthersGoOn } from 'node:timers/promises';
import { mapWithConcurrency } from '../../../../../../base/common/map-with-concurrency';
import { type PausableWork, runWithoutBlocking } from '../../../../../../base/common/pausable-work';
import { succeeds } from '../../../../../../base/common/succeeds';
import { isNotFoundError, readFileStatusSync } from '../../../../../../base/node/file-status';
import {
  fetchSubmoduleCommitIfMissing,
  findGitFolder,
  findUnfinishedOperation,
  GIT_HOOK_TIMEOUT_MS,
  hasEverUsedSubmoduleCommit,
  hasGitEntry,
  runGitCommand,
  splitAtNul,
} from '../../../../../../base/node/git';
import { readFileIfPresent } from '../../../../../../base/node/private-file';
import { noteCarriedFiles } from '../../publishing/open-submodule';
import { type StatusRecord, statusRecordsInPieces } from '../../publishing/status-records';
import { pathIn, readablePath } from '../checkpoints/checkpoint-git';
import { run } from '../run';

const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;
const FILES_AT_ONCE = 16;

/**
 * Runs git and returns its output as a Latin-1 string, because file names may contain bytes that aren't valid UTF-8.
 */
async function answerOf(folder: string, ...args: string[]): Promise<string> {
  const result = await runGitCommand(args, folder, {
    env: { ...process.env, GIT_OPTIONAL_LOCKS: '0' },
    maxBuffer: MAX_OUTPUT_BYTES,
    encoding: 'latin1',
  });
  // Lets this process handle other events before a long output is processed.
  await letOthersGoOn();
  if (result.code === 0) return result.stdout;
  throw new Error(result.stderr.trim() || 'Could not read the project files.');
}

export const listOf = async (folder: string, ...args: string[]): Promise<string[]> =>
  splitAtNul(await answerOf(folder, ...args));

const folderOf = (path: Buffer) => Buffer.from(dirname(path.toString('latin1')), 'latin1');

/**
 * Deletes a file, link or folder. Deletes only the link itself, not its target. Returns whether it was a file or link,
 * as it nearly always is.
 */
async function removeEntry(path: Buffer): Promise<boolean> {
  const wasFile = await succeeds(unlink(path));
  if (!wasFile) await rm(path, { recursive: true, force: true });
  return wasFile;
}

/** Copies a file or symbolic link, and replaces what is in its place. */
async function copyEntry(source: Buffer, target: Buffer): Promise<void> {
  const wasFile = await removeEntry(target);
  // The source may not exist, for example if its folder has become a file.
  const status = readFileStatusSync(source);
  if (!status) return;
  if (!wasFile) await mkdir(folderOf(target), { recursive: true });
  try {
    if (status.isSymbolicLink()) await symlink(await readlink(source, 'buffer'), target);
    else if (status.isFile()) await copyFile(source, target, constants.COPYFILE_FICLONE);
  } catch (error) {
    // Ignores a file that has just disappeared, because editors create and delete temporary files next to their own.
    if (!isNotFoundError(error) || readFileStatusSync(source)) throw error;
  }
}

/** The number of checkouts that are in progress or about to start. */
let awaitingFiles = 0;

/**
 * Includes an operation in the number of running checkouts. Each of them uses fewer processor cores if there are
 * several.
 */
export async function amongCheckouts<Result>(operation: () => Promise<Result>): Promise<Result> {
  awaitingFiles += 1;
  try {
    return await operation();
  } finally {
    awaitingFiles -= 1;
  }
}

/**
 * Returns how many workers git should use for a checkout. Two workers aren't faster than one, so there are at least
 * three, or only one.
 */
function countWorkers(): number {
  const share = Math.floor(availableParallelism() / Math.max(awaitingFiles, 1));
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

/**
 * Lists the submodules and conflicts in a checkout's index. Leaves out all other entries, because there may be very
 * many.
 */
async function listSpecial(folder: string): Promise<IndexEntry[]> {
  const entries = await listOf(folder, 'ls-files', '-z', '--stage');
  const isSpecial = (entry: string) =>
    entry.startsWith(SUBMODULE_MODE) || entry[entry.indexOf('\t') - 1] !== '0';
  return entries.filter(isSpecial).map((entry) => {
    const [mode, commit = '', stage] = entry.slice(0, entry.indexOf('\t')).split(' ');
    return {
      name: entry.slice(entry.indexOf('\t') + 1),
      commit,
      isSubmodule: mode === SUBMODULE_MODE,
      isConflicted: stage !== '0',
    };
  });
}

/**
 * Adds a submodule to a worktree, as a linked worktree of the project folder's submodule. This needs no network, and
 * the submodule's commits remain when the worktree is deleted. Returns false if the project folder's submodule was
 * never cloned.
 */
async function addSubmodule(source: string, target: string, commit: string): Promise<boolean> {
  if (!hasGitEntry(source)) return false;
  const add = ['worktree', 'add', '--force', '--detach', '--no-checkout', target, commit];
  // Removes a setting that would lead all worktrees of the submodule to a single folder. `git submodule update` adds
  // it, but git doesn't need it. `--work-tree` lets the command run even if the setting is wrong.
  const unset = ['--work-tree=.', 'config', '--unset', 'core.worktree'];
  await run('git', unset, source).catch(() => {});
  try {
    await run('git', add, source);
  } catch (error) {
    console.warn(`The submodule in ${source} could not be brought along:`, error);
    return false;
  }
  await checkOutFiles(target);
  return true;
}

/** Adds the submodules of a new worktree, at the commits that the project's commit refers to. */
export async function addSubmodules(sourceCheckout: string, worktree: string): Promise<void> {
  for (const { name, commit, isSubmodule } of await listSpecial(worktree)) {
    if (!isSubmodule) continue;
    const [from, to] = [
      join(sourceCheckout, readablePath(name)),
      join(worktree, readablePath(name)),
    ];
    if (await addSubmodule(from, to, commit)) await addSubmodules(from, to);
  }
}

/** Repairs the links between a worktree's submodules and their repositories after the project was moved. */
export async function rejoinSubmodules(sourceCheckout: string, worktree: string): Promise<void> {
  for (const { name, isSubmodule } of await listSpecial(worktree)) {
    const [from, to] = [
      join(sourceCheckout, readablePath(name)),
      join(worktree, readablePath(name)),
    ];
    if (!isSubmodule || !hasGitEntry(from) || !hasGitEntry(to)) continue;
    await run('git', ['worktree', 'repair', to], from);
    await rejoinSubmodules(from, to);
  }
}

/** Returns whether the submodule is at a commit that an earlier version of the project refers to. */
async function hasBeenUsed(
  project: string,
  { name }: IndexEntry,
  folder: string,
): Promise<boolean> {
  const commit = await run('git', ['rev-parse', '--verify', 'HEAD'], folder).catch(() => '');
  return Boolean(commit) && hasEverUsedSubmoduleCommit(project, readablePath(name), commit);
}

/**
 * Returns whether a submodule is only outdated, for example because `git pull` doesn't update submodules. This must not
 * count as a change of the user: a commit of it would revert the update.
 */
async function isOnlyBehind(project: string, entry: IndexEntry, folder: string): Promise<boolean> {
  if ((await listOf(folder, 'status', '--porcelain', '-z')).length > 0) return false;
  const isAncestor = ['merge-base', '--is-ancestor', 'HEAD', entry.commit];
  if (await fetchSubmoduleCommitIfMissing(folder, entry.commit)) {
    if (await succeeds(run('git', isAncestor, folder))) return true;
  }
  return hasBeenUsed(project, entry, folder);
}

/** The uncommitted changes of a checkout. */
export interface OpenFiles {
  commit: string;
  gone: string[];
  toCopy: string[];
  /** Files that the checkout's commit doesn't contain. Some of them may not be copied. */
  added: string[];
  submodules: IndexEntry[];
}

/**
 * Lists the files that an unfinished merge, rebase or similar operation has changed. They aren't copied to another
 * worktree, because it would get an incomplete part of other people's changes.
 */
async function listUnfinished(source: string): Promise<Set<string>> {
  const gitFolder = findGitFolder(source) ?? '';
  const read = async (name: string) =>
    ((await readFileIfPresent(join(gitFolder, name))) ?? '').split('\n').filter(Boolean);
  const merged = await read('MERGE_HEAD');
  const isRebasing = findUnfinishedOperation(source) === 'rebase';
  const picked = [
    ...(await read('CHERRY_PICK_HEAD')),
    ...(await read('REVERT_HEAD')),
    ...(isRebasing ? await read('REBASE_HEAD') : []),
  ];
  const names = ['--name-only', '--no-renames', '--no-relative', '-z'];
  const lists = await Promise.all([
    ...merged.map((commit) =>
      listOf(source, 'diff', ...names, `HEAD...${commit}`, '--').catch(() =>
        // If the histories are unrelated, lists all files of the other commit instead.
        listOf(source, 'ls-tree', '-r', '--name-only', '-z', commit),
      ),
    ),
    ...picked.map((commit) =>
      listOf(source, 'diff-tree', '--root', '-m', '-r', '--no-commit-id', ...names, commit),
    ),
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

function* sortOpenFiles(
  status: string,
  unfinished: ReadonlySet<string>,
): PausableWork<Omit<OpenFiles, 'submodules'>> {
  const { headers, files } = yield* statusRecordsInPieces(status);
  const [gone, toCopy, added]: [string[], string[], string[]] = [[], [], []];
  const isGone = ({ codes }: StatusRecord) => codes === 'D.' || codes.endsWith('D');
  for (const file of files) {
    yield;
    const { kind, codes, path } = file;
    if (kind === 'changed' && !unfinished.has(path)) (isGone(file) ? gone : toCopy).push(path);
    if (kind === 'untracked' && !path.endsWith('/')) toCopy.push(path);
    if (kind === 'untracked' || codes.includes('A')) added.push(path);
  }
  return { commit: headers.get('branch.oid') ?? '', gone, toCopy, added };
}

/**
 * Lists the uncommitted changes of a checkout that can be copied. Leaves out ignored files, conflicts, files of an
 * unfinished operation, and nested repositories that aren't submodules.
 */
export async function listOpenFiles(checkout: string): Promise<OpenFiles> {
  const [status, index, unfinished] = await Promise.all([
    answerOf(checkout, ...STATUS),
    listSpecial(checkout),
    listUnfinished(checkout),
  ]);
  return {
    ...(await runWithoutBlocking(sortOpenFiles(status, unfinished))),
    submodules: index.filter(({ isSubmodule, isConflicted }) => isSubmodule && !isConflicted),
  };
}

/**
 * Copies the uncommitted changes of a checkout to a new worktree. Can't change files outside the two folders, because
 * git lists no files behind symbolic links.
 */
export async function copyOpenFiles(
  sourceCheckout: string,
  worktree: string,
  { gone, toCopy, submodules }: Omit<OpenFiles, 'commit' | 'added'>,
): Promise<void> {
  // Deletes files first, because a new folder may have the name of a deleted file.
  await mapWithConcurrency(FILES_AT_ONCE, gone, (path) => removeEntry(pathIn(worktree, path)));
  await mapWithConcurrency(FILES_AT_ONCE, toCopy, (path) =>
    copyEntry(pathIn(sourceCheckout, path), pathIn(worktree, path)),
  );
  for (const entry of submodules) {
    const { name, commit } = entry;
    const [from, to] = [
      join(sourceCheckout, readablePath(name)),
      join(worktree, readablePath(name)),
    ];
    if (hasGitEntry(from) && (await isOnlyBehind(sourceCheckout, entry, from))) {
      if (await addSubmodule(from, to, commit)) await addSubmodules(from, to);
    } else if (hasGitEntry(from)) {
      const open = await listOpenFiles(from);
      if (!(await addSubmodule(from, to, open.commit))) continue;
      await copyOpenFiles(from, to, open);
      await noteCarriedFiles(from, to).catch((error) =>
        console.warn(`What was taken along to ${to} could not be noted:`, error),
      );
    }
  }
}
