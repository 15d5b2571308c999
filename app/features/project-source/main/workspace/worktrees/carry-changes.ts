import { constants } from 'node:fs';
import { copyFile, mkdir, readlink, rm, symlink } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { someAtOnce } from '../../../../../../base/common/some-at-once';
import {
  GIT_HOOK_TIMEOUT_MS,
  hasGitEntry,
  runGitCommand,
  splitList,
} from '../../../../../../base/node/git';
import { isNothingThere, statusOf } from '../../../../../../base/node/status-of';
import { parseNameStatus } from '../diffs/change-list';
import { run } from '../git-context';

const READ_TIMEOUT_MS = 60_000;
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;
const FILES_AT_ONCE = 16;

/** Names are bytes, one for each character: not every system has only text there. */
async function listOf(folder: string, ...args: string[]): Promise<string[]> {
  const result = await runGitCommand(args, folder, {
    env: { ...process.env, GIT_OPTIONAL_LOCKS: '0' },
    timeoutMs: READ_TIMEOUT_MS,
    maxBuffer: MAX_OUTPUT_BYTES,
    encoding: 'latin1',
  });
  if (result.code === 0) return splitList(result.stdout);
  throw new Error(result.stderr.trim() || 'Could not read the project files.');
}

const textOf = (name: string) => Buffer.from(name, 'latin1').toString();
const pathIn = (folder: string, name: string) =>
  Buffer.concat([Buffer.from(folder + sep), Buffer.from(name, 'latin1')]);
const folderOf = (path: Buffer) => Buffer.from(dirname(path.toString('latin1')), 'latin1');

/** Links stay links. */
async function copyEntry(source: Buffer, target: Buffer): Promise<void> {
  // On one side a folder may be what is a file on the other: then nothing is at the path.
  const status = await statusOf(source);
  if (!status) return;
  await rm(target, { recursive: true, force: true });
  await mkdir(folderOf(target), { recursive: true });
  try {
    if (status.isSymbolicLink()) await symlink(await readlink(source, 'buffer'), target);
    else if (status.isFile()) await copyFile(source, target, constants.COPYFILE_FICLONE);
  } catch (error) {
    // Editors put files beside their own for a moment.
    if (!isNothingThere(error) || (await statusOf(source))) throw error;
  }
}

/** The files of a worktree's commit; of what they replace nothing is kept. */
export const checkOutFiles = (worktree: string, commit = 'HEAD'): Promise<string> =>
  run(
    'git',
    ['reset', '--hard', '--quiet', '--no-recurse-submodules', commit],
    worktree,
    // It may fetch large files.
    GIT_HOOK_TIMEOUT_MS,
  );

interface IndexEntry {
  /** Bytes, as above. */
  name: string;
  commit: string;
  isSubmodule: boolean;
  isConflicted: boolean;
}

const listIndex = async (folder: string): Promise<IndexEntry[]> =>
  (await listOf(folder, 'ls-files', '-z', '--stage')).map((entry) => {
    const [mode, commit = '', stage] = entry.slice(0, entry.indexOf('\t')).split(' ');
    return {
      name: entry.slice(entry.indexOf('\t') + 1),
      commit,
      isSubmodule: mode === '160000',
      isConflicted: stage !== '0',
    };
  });

/**
 * A submodule arrives as a worktree of the copy that the other checkout has: that needs no network,
 * and its commits stay when the folder goes. One that is not there stays as empty as in a clone.
 */
async function addSubmodule(source: string, target: string, commit: string): Promise<boolean> {
  if (!hasGitEntry(source)) return false;
  const add = ['worktree', 'add', '--force', '--detach', '--no-checkout', target, commit];
  try {
    await run('git', add, source);
  } catch (error) {
    console.warn(`The submodule in ${source} could not be brought along:`, error);
    return false;
  }
  await checkOutFiles(target);
  return true;
}

/** The submodules of a fresh worktree, with the commits that its own commit names. */
export async function addSubmodules(source: string, worktree: string): Promise<void> {
  for (const { name, commit, isSubmodule } of await listIndex(worktree)) {
    if (!isSubmodule) continue;
    const [from, to] = [join(source, textOf(name)), join(worktree, textOf(name))];
    if (await addSubmodule(from, to, commit)) await addSubmodules(from, to);
  }
}

/** Lets the submodules of a worktree find their repositories again, which went along with the project. */
export async function rejoinSubmodules(source: string, worktree: string): Promise<void> {
  for (const { name, isSubmodule } of await listIndex(worktree)) {
    const [from, to] = [join(source, textOf(name)), join(worktree, textOf(name))];
    if (!isSubmodule || !hasGitEntry(from) || !hasGitEntry(to)) continue;
    await run('git', ['worktree', 'repair', to], from);
    await rejoinSubmodules(from, to);
  }
}

/**
 * Whether a submodule only lacks newer commits, as after a `git pull`: git brings none there. As a change
 * of the user's own it would take them back.
 */
const isOnlyBehind = (folder: string, commit: string): Promise<boolean> =>
  run('git', ['merge-base', '--is-ancestor', 'HEAD', commit], folder).then(
    async () => (await listOf(folder, 'status', '--porcelain', '-z')).length === 0,
    () => false,
  );

/**
 * Brings a fresh worktree to the state of another checkout's files, of which only those are touched
 * that differ. What git ignores stays behind, repositories that it does not know, and conflicts. Git
 * lists no file that lies behind a link, so neither removing nor copying can leave the two folders.
 * Answers the names of what differed, those in submodules aside.
 */
export async function copyWorktreeFiles(source: string, worktree: string): Promise<string[]> {
  const [commit] = await listOf(worktree, 'rev-parse', '--revs-only', 'HEAD');
  const [nothing] = commit ? [] : await listOf(source, 'hash-object', '-t', 'tree', '/dev/null');
  const start = (commit ?? nothing ?? '').trim();
  const names = ['--name-status', '--no-renames', '--no-relative', '--ignore-submodules', '-z'];
  const [differing, index, others] = await Promise.all([
    // Else git writes its list of files, whatever is said of locks.
    listOf(source, '-c', 'diff.autoRefreshIndex=false', 'diff', ...names, start, '--'),
    listIndex(source),
    listOf(source, 'ls-files', '-z', '--others', '--exclude-standard'),
  ]);
  const conflicted = new Set(index.flatMap((entry) => (entry.isConflicted ? entry.name : [])));
  const changed = parseNameStatus(differing).filter(({ path }) => !conflicted.has(path));
  const toCopy = new Set([
    ...changed.filter(({ status }) => status !== 'deleted').map(({ path }) => path),
    ...others.filter((path) => !path.endsWith('/')),
  ]);
  await someAtOnce(FILES_AT_ONCE, changed, ({ path }) =>
    rm(pathIn(worktree, path), { recursive: true, force: true }),
  );
  await someAtOnce(FILES_AT_ONCE, [...toCopy], (path) =>
    copyEntry(pathIn(source, path), pathIn(worktree, path)),
  );
  for (const { name, commit: noted, isSubmodule, isConflicted } of index) {
    if (!isSubmodule || isConflicted) continue;
    const [from, to] = [join(source, textOf(name)), join(worktree, textOf(name))];
    if (hasGitEntry(from) && (await isOnlyBehind(from, noted))) {
      if (await addSubmodule(from, to, noted)) await addSubmodules(from, to);
    } else if (await addSubmodule(from, to, 'HEAD')) await copyWorktreeFiles(from, to);
  }
  return [...new Set([...changed.map(({ path }) => path), ...toCopy])];
}
