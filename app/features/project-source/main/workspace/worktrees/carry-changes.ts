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

/** Names are bytes, one for each character: not every system has only text there. */
async function answerOf(folder: string, ...args: string[]): Promise<string> {
  const result = await runGitCommand(args, folder, {
    env: { ...process.env, GIT_OPTIONAL_LOCKS: '0' },
    maxBuffer: MAX_OUTPUT_BYTES,
    encoding: 'latin1',
  });
  // A long answer has taken its time already, and whoever reads it takes some more.
  await letOthersGoOn();
  if (result.code === 0) return result.stdout;
  throw new Error(result.stderr.trim() || 'Could not read the project files.');
}

export const listOf = async (folder: string, ...args: string[]): Promise<string[]> =>
  splitAtNul(await answerOf(folder, ...args));

const folderOf = (path: Buffer) => Buffer.from(dirname(path.toString('latin1')), 'latin1');

/**
 * A link goes, and not where it leads; so does a folder, with all that is in it. Answers whether a file
 * or link was there, as nearly always.
 */
async function removeEntry(path: Buffer): Promise<boolean> {
  const wasFile = await succeeds(unlink(path));
  if (!wasFile) await rm(path, { recursive: true, force: true });
  return wasFile;
}

/** Links stay links. */
async function copyEntry(source: Buffer, target: Buffer): Promise<void> {
  const wasFile = await removeEntry(target);
  // On one side a folder may be what is a file on the other: then nothing is at the path.
  const status = readFileStatusSync(source);
  if (!status) return;
  if (!wasFile) await mkdir(folderOf(target), { recursive: true });
  try {
    if (status.isSymbolicLink()) await symlink(await readlink(source, 'buffer'), target);
    else if (status.isFile()) await copyFile(source, target, constants.COPYFILE_FICLONE);
  } catch (error) {
    // Editors put files beside their own for a moment.
    if (!isNotFoundError(error) || readFileStatusSync(source)) throw error;
  }
}

/** The worktrees that are getting their files, or are about to. */
let awaitingFiles = 0;

/** Lets the checkouts that go on at the same time share the processors. */
export async function amongCheckouts<Result>(operation: () => Promise<Result>): Promise<Result> {
  awaitingFiles += 1;
  try {
    return await operation();
  } finally {
    awaitingFiles -= 1;
  }
}

/** Several workers need twice the processor time of a single one: two are no faster than that. */
function countWorkers(): number {
  const share = Math.floor(availableParallelism() / Math.max(awaitingFiles, 1));
  return share > 2 ? share : 1;
}

/** The files of a worktree's commit; of what they replace nothing is kept. */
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

const SUBMODULE_MODE = '160000';

/** The submodules and conflicts of an index, which may have very many files besides. */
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
 * A submodule arrives as a worktree of the copy that the other checkout has: that needs no network,
 * and its commits stay when the folder goes. One that is not there stays as empty as in a clone.
 */
async function addSubmodule(source: string, target: string, commit: string): Promise<boolean> {
  if (!hasGitEntry(source)) return false;
  const add = ['worktree', 'add', '--force', '--detach', '--no-checkout', target, commit];
  // All worktrees share this setting, and `git submodule update` in one would lead the others there.
  // Git finds each without it; the option lets it work where that has happened.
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

/** The submodules of a fresh worktree, with the commits that its own commit names. */
export async function addSubmodules(source: string, worktree: string): Promise<void> {
  for (const { name, commit, isSubmodule } of await listSpecial(worktree)) {
    if (!isSubmodule) continue;
    const [from, to] = [join(source, readablePath(name)), join(worktree, readablePath(name))];
    if (await addSubmodule(from, to, commit)) await addSubmodules(from, to);
  }
}

/** Lets the submodules of a worktree find their repositories again, which went along with the project. */
export async function rejoinSubmodules(source: string, worktree: string): Promise<void> {
  for (const { name, isSubmodule } of await listSpecial(worktree)) {
    const [from, to] = [join(source, readablePath(name)), join(worktree, readablePath(name))];
    if (!isSubmodule || !hasGitEntry(from) || !hasGitEntry(to)) continue;
    await run('git', ['worktree', 'repair', to], from);
    await rejoinSubmodules(from, to);
  }
}

/** Whether an earlier commit of the project has named the one at which its submodule is. */
async function wasNamed(project: string, { name }: IndexEntry, folder: string): Promise<boolean> {
  const commit = await run('git', ['rev-parse', '--verify', 'HEAD'], folder).catch(() => '');
  return Boolean(commit) && hasEverUsedSubmoduleCommit(project, readablePath(name), commit);
}

/**
 * Whether a submodule only lacks newer commits, as after a `git pull`: git brings none there. As a change
 * of the user's own it would take them back. They may lie where nobody can reach them now.
 */
async function isOnlyBehind(project: string, entry: IndexEntry, folder: string): Promise<boolean> {
  if ((await listOf(folder, 'status', '--porcelain', '-z')).length > 0) return false;
  const isAncestor = ['merge-base', '--is-ancestor', 'HEAD', entry.commit];
  if (await ensureSubmoduleCommit(folder, entry.commit)) {
    if (await succeeds(run('git', isAncestor, folder))) return true;
  }
  return wasNamed(project, entry, folder);
}

/** How the files of a checkout differ from its commit. */
export interface OpenFiles {
  commit: string;
  gone: string[];
  toCopy: string[];
  /** Those that the commit doesn't have, and perhaps others that are not copied. */
  added: string[];
  submodules: IndexEntry[];
}

/**
 * What an unfinished merge, rebase or the like has brought. It is no work of the checkout's own until its
 * end: elsewhere it would be half of somebody else's.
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
        // Histories that were begun apart have nothing to compare with.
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

function* openFilesInPieces(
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

/** Leaves out what git ignores, repositories that it does not know, conflicts, and what is unfinished. */
export async function listOpenFiles(source: string): Promise<OpenFiles> {
  const [status, index, unfinished] = await Promise.all([
    answerOf(source, ...STATUS),
    listSpecial(source),
    listUnfinished(source),
  ]);
  return {
    ...(await runWithPauses(openFilesInPieces(status, unfinished))),
    submodules: index.filter(({ isSubmodule, isConflicted }) => isSubmodule && !isConflicted),
  };
}

/**
 * Brings a fresh worktree to the state of another checkout's files, of which only those are touched
 * that differ from the commit that the worktree has, if any. Git lists no file that lies behind a link,
 * so neither removing nor copying can leave the two folders.
 */
export async function copyOpenFiles(
  source: string,
  worktree: string,
  { gone, toCopy, submodules }: Omit<OpenFiles, 'commit' | 'added'>,
): Promise<void> {
  // First: a folder may come where a file was.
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
