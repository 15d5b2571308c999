import { constants } from 'node:fs';
import { copyFile, mkdir, readlink, rm, symlink, unlink } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import { dirname, join } from 'node:path';
import { setImmediate as letOthersGoOn } from 'node:timers/promises';
import { mapWithConcurrency } from '../../../../../../base/common/map-with-concurrency';
import { type PausableWork, runWithPauses } from '../../../../../../base/common/pausable-work';
import { succeeds } from '../../../../../../base/common/succeeds';
import { isNotFoundError, readFileStatusSync } from '../../../../../../base/node/file-status';
import {
  ensureSubmoduleCommit,
  findUnfinishedOperation,
  GIT_HOOK_TIMEOUT_MS,
  gitFolderOf,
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
 * Returns the output of a git command, decoded as Latin-1, because file names may contain bytes that are no valid text.
 */
async function answerOf(folder: string, ...args: string[]): Promise<string> {
  const result = await runGitCommand(args, folder, {
    env: { ...process.env, GIT_OPTIONAL_LOCKS: '0' },
    maxBuffer: MAX_OUTPUT_BYTES,
    encoding: 'latin1',
  });
  // Lets other work continue between receiving a long output and processing it.
  await letOthersGoOn();
  if (result.code === 0) return result.stdout;
  throw new Error(result.stderr.trim() || 'Could not read the project files.');
}

export const listOf = async (folder: string, ...args: string[]): Promise<string[]> =>
  splitAtNul(await answerOf(folder, ...args));

const folderOf = (path: Buffer) => Buffer.from(dirname(path.toString('latin1')), 'latin1');

/**
 * Deletes a file, a link but not its target, or a folder with its contents. Returns whether it was a file or link, as
 * it nearly always is.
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
    // The file may have disappeared in the meantime, because editors create temporary files next to their own.
    if (!isNotFoundError(error) || readFileStatusSync(source)) throw error;
  }
}

/** The number of worktrees whose files are being checked out, or will be soon. */
let awaitingFiles = 0;

/** Counts an operation as a checkout while it runs, so that simultaneous checkouts share the processors. */
export async function amongCheckouts<Result>(operation: () => Promise<Result>): Promise<Result> {
  awaitingFiles += 1;
  try {
    return await operation();
  } finally {
    awaitingFiles -= 1;
  }
}

/**
 * Returns how many workers git should use. Two are no faster than one, because several need twice the processor time.
 */
function countWorkers(): number {
  const share = Math.floor(availableParallelism() / Math.max(awaitingFiles, 1));
  return share > 2 ? share : 1;
}

/** Checks out the files of a commit in a worktree. Other versions of these files there are lost. */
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
    // Git may have to download large files.
    GIT_HOOK_TIMEOUT_MS,
  );

interface IndexEntry {
  /** The path, decoded as Latin-1 like all output of git here. */
  name: string;
  commit: string;
  isSubmodule: boolean;
  isConflicted: boolean;
}

const SUBMODULE_MODE = '160000';

/** Lists the submodules and conflicts in an index. Other entries are left out, because there may be very many. */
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
 * Adds a submodule as a worktree of the copy that the other checkout has. This needs no network, and the submodule's
 * commits remain when the folder is deleted. A submodule that was never cloned there stays empty, and false is
 * returned.
 */
async function addSubmodule(source: string, target: string, commit: string): Promise<boolean> {
  if (!hasGitEntry(source)) return false;
  const add = ['worktree', 'add', '--force', '--detach', '--no-checkout', target, commit];
  // All worktrees of a submodule share this setting, and `git submodule update` sets it to the folder of only one. Git
  // finds each folder without it. `--work-tree` lets this command run even if the setting is wrong.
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

/** Adds the submodules of a new worktree, at the commits that the worktree's own commit names. */
export async function addSubmodules(source: string, worktree: string): Promise<void> {
  for (const { name, commit, isSubmodule } of await listSpecial(worktree)) {
    if (!isSubmodule) continue;
    const [from, to] = [join(source, readablePath(name)), join(worktree, readablePath(name))];
    if (await addSubmodule(from, to, commit)) await addSubmodules(from, to);
  }
}

/** Repairs the links of a worktree's submodules to their repositories, which have moved together with the project. */
export async function rejoinSubmodules(source: string, worktree: string): Promise<void> {
  for (const { name, isSubmodule } of await listSpecial(worktree)) {
    const [from, to] = [join(source, readablePath(name)), join(worktree, readablePath(name))];
    if (!isSubmodule || !hasGitEntry(from) || !hasGitEntry(to)) continue;
    await run('git', ['worktree', 'repair', to], from);
    await rejoinSubmodules(from, to);
  }
}

/** Returns whether any earlier commit of the project has used the submodule's current commit. */
async function hasBeenUsed(
  project: string,
  { name }: IndexEntry,
  folder: string,
): Promise<boolean> {
  const commit = await run('git', ['rev-parse', '--verify', 'HEAD'], folder).catch(() => '');
  return Boolean(commit) && hasEverUsedSubmoduleCommit(project, readablePath(name), commit);
}

/**
 * Returns whether a submodule only lacks newer commits, for example because `git pull` doesn't update submodules. This
 * must not count as a change of the user, because it would undo the update. The newer commits may not be available now.
 */
async function isOnlyBehind(project: string, entry: IndexEntry, folder: string): Promise<boolean> {
  if ((await listOf(folder, 'status', '--porcelain', '-z')).length > 0) return false;
  const isAncestor = ['merge-base', '--is-ancestor', 'HEAD', entry.commit];
  if (await ensureSubmoduleCommit(folder, entry.commit)) {
    if (await succeeds(run('git', isAncestor, folder))) return true;
  }
  return hasBeenUsed(project, entry, folder);
}

/** The uncommitted changes of a checkout. */
export interface OpenFiles {
  commit: string;
  gone: string[];
  toCopy: string[];
  /** Files that the commit doesn't have. The list may include some that are not copied. */
  added: string[];
  submodules: IndexEntry[];
}

/**
 * Lists the files that an unfinished merge, rebase or similar operation has changed. They don't belong to the
 * checkout's own work until the operation ends: another checkout would get an incomplete part of somebody else's work.
 */
async function listUnfinished(source: string): Promise<Set<string>> {
  const gitFolder = gitFolderOf(source) ?? '';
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
        // Unrelated histories have no common commit with which to compare.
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
 * Lists the uncommitted changes of a checkout, without ignored files, nested repositories that are no submodules,
 * conflicts, and files of an unfinished operation.
 */
export async function listOpenFiles(source: string): Promise<OpenFiles> {
  const [status, index, unfinished] = await Promise.all([
    answerOf(source, ...STATUS),
    listSpecial(source),
    listUnfinished(source),
  ]);
  return {
    ...(await runWithPauses(sortOpenFiles(status, unfinished))),
    submodules: index.filter(({ isSubmodule, isConflicted }) => isSubmodule && !isConflicted),
  };
}

/**
 * Copies the uncommitted changes of a checkout to a new worktree. Only files that differ from the worktree's commit are
 * touched. Git lists no files behind symbolic links, so nothing outside the two folders can be changed.
 */
export async function copyOpenFiles(
  source: string,
  worktree: string,
  { gone, toCopy, submodules }: Omit<OpenFiles, 'commit' | 'added'>,
): Promise<void> {
  // Deletions come first, because a folder may replace a file.
  await mapWithConcurrency(FILES_AT_ONCE, gone, (path) => removeEntry(pathIn(worktree, path)));
  await mapWithConcurrency(FILES_AT_ONCE, toCopy, (path) =>
    copyEntry(pathIn(source, path), pathIn(worktree, path)),
  );
  for (const entry of submodules) {
    const { name, commit } = entry;
    const [from, to] = [join(source, readablePath(name)), join(worktree, readablePath(name))];
    if (hasGitEntry(from) && (await isOnlyBehind(source, entry, from))) {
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
