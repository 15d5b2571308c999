import { createReadStream } from 'node:fs';
import { readdir, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { uptime } from 'node:os';
import { basename, join, relative } from 'node:path';
import { type PausableWork, runWithoutBlockingEventLoop } from '../../common/pausable-work';
import { readFileStatusSync } from '../file-status';
import { readFileIfPresent, writePrivateFileAtomically } from '../private-file';
import { runProgram } from '../run-program';
import { isChatWorktree } from './chat-worktree';
import { flushNewFolderToDisk } from './flush-to-disk';
import { findGitFolder, getCheckoutRoot, readRefFile, resolveCommonGitFolder } from './git-folder';
import { readReflogFile } from './reflog-file';
import { type CommandResult, runGitCommand } from './run-command';
import { removeStaleGitLocks, removeStaleLocksInGitFolder } from './stale-locks';

const NOTE_FILE = 'vostrel-mended';
/** Messages for the user about checkouts that were repaired after a power cut, by git folder. */
const notesForUser = new Map<string, string>();
const CHECK_RECORD_FILE = 'vostrel-whole';
/**
 * The tolerance when comparing the computer's start time with other times. The start time is calculated from the clock,
 * so it changes slightly whenever the clock is corrected.
 */
const START_TIME_TOLERANCE_MS = 5000;
/** Matches the path of a loose git object. Object IDs have 40 digits, or 64 in a repository that uses SHA-256. */
const LOOSE_OBJECT = /[\\/][0-9a-f]{2}[\\/](?:[0-9a-f]{38}|[0-9a-f]{62})$/;
const LARGE_OUTPUT = { maxBuffer: 64 * 1024 * 1024 };
const COMMIT = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/;

type Git = (...args: string[]) => Promise<CommandResult>;

/** Lists the empty files in folders. After a power cut, files that weren't on the disk yet are empty. */
export async function findEmptyFiles(...folders: string[]): Promise<string[]> {
  if (process.platform === 'win32') return [];
  const { stdout } = await runProgram('find', [...folders, '-type', 'f', '-size', '0']);
  return stdout
    .toString()
    .split('\n')
    .filter((path) => path && !path.endsWith('.lock'));
}

/**
 * Deletes empty git objects, and returns whether there were any. If they stayed, git would never write these objects
 * again.
 */
async function removeEmptyObjects(commonGitFolder: string): Promise<boolean> {
  const emptyFiles = await findEmptyFiles(join(commonGitFolder, 'objects'));
  const empty = emptyFiles.filter((path) => LOOSE_OBJECT.test(path));
  await Promise.all(empty.map((path) => rm(path, { force: true })));
  return empty.length > 0;
}

/**
 * Returns the project folder's current commit, and a function that checks whether all git objects in another commit's
 * history exist. The function skips commits that are also in the history of the project folder's commit.
 */
async function createCommitHistoryCheck(git: Git, commonGitFolder: string) {
  const { stdout } = await git('--git-dir', commonGitFolder, 'rev-parse', '--verify', 'HEAD');
  const projectCommit = stdout.trim();
  const isComplete = async (commit: string) => {
    if (!COMMIT.test(commit)) return false;
    const isOtherCommit = projectCommit && commit !== projectCommit;
    const exclusions = isOtherCommit ? ['--not', projectCommit] : [];
    const { code } = await git('rev-list', '--objects', '--quiet', commit, ...exclusions);
    return code === 0;
  };
  return { projectCommit, isComplete };
}

/**
 * Returns the newest commit that is still intact after a power cut. Searches the reflogs first, then the pushed branch,
 * and then the project folder's commit.
 */
async function findLastCompleteCommit(
  git: Git,
  gitFolder: string,
  commonGitFolder: string,
  ref: string | undefined,
) {
  const logs = [join(gitFolder, 'logs/HEAD')];
  if (ref) logs.unshift(join(commonGitFolder, 'logs', ref));
  const formerEntries = (await Promise.all(logs.map(readReflogFile))).flat();
  const formerCommits = formerEntries.map(({ commit }) => commit);

  // Without a checked-out branch, `ref` is undefined, and no branch matches.
  const pushedRefs = `refs/remotes/*/${ref?.replace('refs/heads/', '')}`;
  const { stdout } = await git('for-each-ref', '--format=%(objectname)', pushedRefs);
  const pushedCommits = stdout.split('\n');

  const { projectCommit, isComplete } = await createCommitHistoryCheck(git, commonGitFolder);
  for (const commit of new Set([...formerCommits, ...pushedCommits, projectCommit])) {
    if (await isComplete(commit)) return commit;
  }
  return null;
}

/**
 * Resets the checked-out branch to the newest commit that is still intact after a power cut. Returns this commit, or
 * null if the branch wasn't reset.
 */
async function resetBranch(git: Git, gitFolder: string): Promise<string | null> {
  const commonGitFolder = await resolveCommonGitFolder(gitFolder);
  const head = await readFile(join(gitFolder, 'HEAD'), 'utf8');
  const ref = /^ref: (refs\/heads\/.+)\n$/.exec(head)?.[1];
  if (ref) {
    const branchFiles = [join(commonGitFolder, ref), join(commonGitFolder, 'logs', ref)];
    const hasBranchFile = branchFiles.some((path) => readFileStatusSync(path));
    // Stops here for a new branch without a commit, because there is nothing to restore.
    if (!hasBranchFile && !(await readRefFile(commonGitFolder, ref))) return null;
  }

  const completeCommit = await findLastCompleteCommit(git, gitFolder, commonGitFolder, ref);
  if (!completeCommit) return null;
  if (ref) {
    const branchFile = join(commonGitFolder, ref);
    const branchCommit = (await readFileIfPresent(branchFile))?.trim() ?? '';
    // Deletes the branch's ref file if it is damaged, because git couldn't replace a damaged one.
    if (!COMMIT.test(branchCommit)) await rm(branchFile, { force: true });
  }
  const reason = 'reset after a power failure';
  const { code } = await git('update-ref', '-m', reason, 'HEAD', completeCommit);
  return code === 0 ? completeCommit : null;
}

/**
 * Removes remote-tracking branches that a power cut has damaged, because every fetch and push would fail on them. The
 * next fetch creates them again. Only branches that are stored as loose refs are checked, because these include all
 * branches that were updated recently.
 */
async function removeDamagedRemoteBranches(
  git: Git,
  commonGitFolder: string,
  lacksObjects: boolean,
) {
  const remotes = join(commonGitFolder, 'refs/remotes');
  const entries = await readdir(remotes, { recursive: true, withFileTypes: true }).catch(() => []);
  const { isComplete } = await createCommitHistoryCheck(git, commonGitFolder);
  for (const entry of entries) {
    const file = join(entry.parentPath, entry.name);
    if (!entry.isFile() || file.endsWith('.lock')) continue;
    const commit = (await readFileIfPresent(file))?.trim();
    if (commit === undefined || commit.startsWith('ref: ')) continue;
    // If objects were lost, even a valid commit ID may belong to a commit that no longer exists.
    const isIntact = lacksObjects ? await isComplete(commit) : COMMIT.test(commit);
    if (isIntact) continue;
    await rm(file, { force: true });
    await rm(join(commonGitFolder, 'logs', relative(commonGitFolder, file)), { force: true });
  }
}

const repositoryRepairs = new Map<string, Promise<boolean>>();

/** Repairs the parts that all checkouts of a repository share, and returns whether objects were lost. */
function repairRepository(git: Git, commonGitFolder: string): Promise<boolean> {
  const repair =
    repositoryRepairs.get(commonGitFolder) ??
    removeEmptyObjects(commonGitFolder).then(async (lacksObjects) => {
      await removeDamagedRemoteBranches(git, commonGitFolder, lacksObjects);
      return lacksObjects;
    });
  repositoryRepairs.set(commonGitFolder, repair);
  return repair;
}

/** The time after which the operating system has certainly written a file to the disk, even if the computer is busy. */
const MAX_WRITE_DELAY_MS = 60_000;

/** Matches an entry of git's index in the output of `git ls-files --debug`. */
const INDEX_ENTRY =
  /([^\0\n][^\0]*)\0 +ctime: (\d+):(\d+)\n +mtime: (\d+):(\d+)\n.*\n.*\n +size: (\d+)\t.*\n/g;
const timeOf = (seconds = '', rest = '') => BigInt(seconds + rest.padStart(9, '0'));

/**
 * Returns whether a file contains a block of zeros, as after a power cut. The file isn't compared with git's version,
 * because that may have different line endings.
 */
async function hasBlockOfZeros(path: string, size: number): Promise<boolean> {
  const zeros = Buffer.alloc(Math.min(size, 4096));
  for await (const piece of createReadStream(path)) if (piece.includes(zeros)) return true;
  return false;
}

interface StartTimes {
  /** When the computer was last started. */
  startedAt: number;
  lastCheckedStart: number;
}

/**
 * Runs `check` in such a way that git compares the contents of files, instead of relying on their size and time. After
 * a power cut, a file can contain only zeros although its size and time are unchanged.
 */
async function withContentComparison<Result>(
  index: string,
  indexWrittenAt: number,
  { startedAt, lastCheckedStart }: StartTimes,
  check: () => Promise<Result>,
): Promise<Result> {
  const firstUncertainWrite = Math.min(indexWrittenAt, startedAt) - MAX_WRITE_DELAY_MS;
  const temporaryTime = Math.max(lastCheckedStart, firstUncertainWrite);
  if (temporaryTime >= indexWrittenAt) return check();
  // Sets the index's modification time back to `temporaryTime`. Git then compares the contents of all files that were
  // modified after this time, instead of relying on their size and time.
  await utimes(index, temporaryTime / 1000, temporaryTime / 1000);
  try {
    return await check();
  } finally {
    // Restores the index's modification time, unless git has written the index in the meantime.
    const currentTime = Number(readFileStatusSync(index)?.mtimeMs);
    const isUnchanged = Math.abs(currentTime - temporaryTime) <= 1;
    if (isUnchanged) await utimes(index, indexWrittenAt / 1000, indexWrittenAt / 1000);
  }
}

/**
 * Finds files that a power cut has damaged: they are empty or too short, but have the same timestamps as in git's
 * index. If another program had shortened them, their timestamps would be different. Files of the right size may also
 * be damaged, because their content may have been replaced with zeros. They are returned as `sameSize`, and the caller
 * has to check them.
 */
function* findDamagedFiles(
  folder: string,
  changed: ReadonlySet<string>,
  indexEntries: string,
  indexedAt: bigint,
): PausableWork<{ damaged: string[]; sameSize: [name: string, size: number][] }> {
  const [damaged, sameSize]: [string[], [string, number][]] = [[], []];
  for (const [, name = '', ...entryFields] of indexEntries.matchAll(INDEX_ENTRY)) {
    yield;
    const status = changed.has(name) ? readFileStatusSync(join(folder, name)) : null;
    const [changedAt, savedAt] = [
      timeOf(entryFields[0], entryFields[1]),
      timeOf(entryFields[2], entryFields[3]),
    ];
    const size = Number(entryFields[4]);
    if (!status?.isFile() || status.mtimeNs !== savedAt || size === 0) continue;
    const isUntouched = status.ctimeNs === changedAt && savedAt < indexedAt;
    if (status.size === 0n || (isUntouched && status.size < size)) damaged.push(name);
    else if (isUntouched) sameSize.push([name, size]);
  }
  return { damaged, sameSize };
}

/** Restores damaged files, and returns their number, or null if they could not be restored. */
async function restoreDamagedFiles(folder: string, indexedAt: bigint): Promise<number | null> {
  const listFiles = (option: string) =>
    runGitCommand(['ls-files', '-z', option], folder, LARGE_OUTPUT);
  const modified = await listFiles('--modified');
  if (modified.code !== 0) return null;
  if (!modified.stdout) return 0;

  const modifiedFiles = new Set(modified.stdout.split('\0'));
  const { stdout: indexEntries } = await listFiles('--debug');
  const { damaged, sameSize } = await runWithoutBlockingEventLoop(
    findDamagedFiles(folder, modifiedFiles, indexEntries, indexedAt),
  );
  // Checks the files of the right size too: after a power cut, they may contain zeros instead of their content.
  for (const [name, size] of sameSize) {
    if (await hasBlockOfZeros(join(folder, name), size)) damaged.push(name);
  }
  if (damaged.length === 0) return 0;

  await removeStaleGitLocks(folder);
  const checkout = ['checkout-index', '--force', '--quiet', '-u', '-z', '--stdin'];
  const stdin = damaged.map((name) => `${name}\0`).join('');
  const { code } = await runGitCommand(checkout, folder, { stdin });
  // Flushes the restored files to the disk, so that another power failure can't destroy them.
  await flushNewFolderToDisk(folder);
  return code === 0 ? damaged.length : null;
}

/** Repairs a checkout, and returns whether it is undamaged now. */
async function repairCheckout(
  folder: string,
  gitFolder: string,
  startTimes: StartTimes,
): Promise<boolean> {
  const git: Git = (...args) => runGitCommand(args, folder);
  const lacksObjects = await repairRepository(git, await resolveCommonGitFolder(gitFolder));
  const head = lacksObjects
    ? await git('rev-list', '--objects', '--quiet', '--no-walk', 'HEAD', '--')
    : await git('rev-parse', '--verify', '--quiet', 'HEAD^{tree}');
  let note = '';
  if (head.code !== 0 && !head.spawnError && isChatWorktree(folder)) {
    await removeStaleLocksInGitFolder(gitFolder);
    const commit = await resetBranch(git, gitFolder);
    if (!commit) return false;
    note = `A power failure damaged the latest commit in ${basename(folder)}. The branch was reset to commit ${commit.slice(0, 10)}. Your files did not change.`;
  }
  const index = lacksObjects
    ? await git('rev-list', '--objects', '--quiet', '--indexed-objects')
    : await git('ls-files', '--unmerged');
  const isIndexWhole = index.code === 0 || index.spawnError;
  if (note || !isIndexWhole) {
    await removeStaleLocksInGitFolder(gitFolder);
    if ((await git('read-tree', 'HEAD')).code !== 0) return false;
    // Marks the files that a sparse checkout leaves out, because git would otherwise treat them as deleted. In other
    // checkouts, this command fails without any effect.
    await git('sparse-checkout', 'reapply');
    await git('update-index', '-q', '--refresh');
    note ||= `A power failure damaged the staged changes in ${basename(folder)}. They are now unstaged. Your files did not change.`;
  }
  const file = join(gitFolder, 'index');
  const { mtimeNs: indexedAt, mtimeMs } = readFileStatusSync(file) ?? { mtimeNs: 0n, mtimeMs: 0n };
  const restore = () => restoreDamagedFiles(folder, indexedAt);
  // Compares file contents only in a chat's worktree. In a large project folder, the comparison would take too long.
  const restoredCount = await (isChatWorktree(folder)
    ? withContentComparison(file, Number(mtimeMs), startTimes, restore)
    : restore());
  if (restoredCount) {
    note ||= `A power failure damaged files in ${basename(folder)} (${restoredCount}). Vostrel restored their last version from git.`;
  }
  if (note) {
    notesForUser.set(gitFolder, note);
    await writePrivateFileAtomically(join(gitFolder, NOTE_FILE), note);
  }
  return restoredCount !== null;
}

/** Returns whether a worktree or repository was created after the computer was started. */
const isNewerThanStart = (gitFolder: string, startedAt: number) =>
  ['commondir', 'description']
    .map((name) => readFileStatusSync(join(gitFolder, name))?.mtimeMs ?? 0)
    .some((madeAt) => madeAt > startedAt + START_TIME_TOLERANCE_MS);

/**
 * Checks a checkout for damage from a power cut, and repairs it. Does this only once after each start of the computer,
 * because the check takes most of a second in a large checkout.
 */
async function checkAfterStart(folder: string, gitFolder: string): Promise<void> {
  const record = join(gitFolder, CHECK_RECORD_FILE);
  const startedAt = Date.now() - uptime() * 1000;
  if (isNewerThanStart(gitFolder, startedAt)) return;
  const lastCheckedStart = Number((await readFileIfPresent(record)) ?? 0);
  if (Math.abs(startedAt - lastCheckedStart) < START_TIME_TOLERANCE_MS) return;
  if (await repairCheckout(getCheckoutRoot(folder), gitFolder, { startedAt, lastCheckedStart })) {
    // Ignores the error. If the file couldn't be written, the next process checks the checkout again.
    await writeFile(record, String(Math.round(startedAt))).catch(() => {});
  }
}

const checksByGitFolder = new Map<string, Promise<void>>();

/**
 * Repairs a checkout that a power cut has damaged. Call this before any other work in the checkout. Undamaged files
 * stay as they are. Never throws.
 */
export async function repairCheckoutAfterPowerCut(folder: string): Promise<void> {
  const gitFolder = findGitFolder(folder);
  if (!gitFolder) return;
  const repair =
    checksByGitFolder.get(gitFolder) ??
    checkAfterStart(folder, gitFolder).catch((error) =>
      console.warn(`Could not check ${folder} for damage:`, error),
    );
  checksByGitFolder.set(gitFolder, repair);
  await repair;
}

/**
 * Returns the message for the user about damage that was repaired in a checkout, or an empty string if there is none.
 * Each message is returned only once.
 */
export function readAndClearRepairNoteForUser(checkoutFolder: string): string {
  const gitFolder = findGitFolder(checkoutFolder) ?? '';
  const note = notesForUser.get(gitFolder) ?? '';
  notesForUser.delete(gitFolder);
  return note;
}

/**
 * Returns a message that tells the chat's agent how its checkout was repaired, or an empty string if it wasn't. Each
 * message is returned only once.
 */
export async function readAndClearRepairNoteForAgent(checkoutFolder: string): Promise<string> {
  const gitFolder = findGitFolder(checkoutFolder);
  if (!gitFolder) return '';
  const note = await readFileIfPresent(join(gitFolder, NOTE_FILE));
  if (note) await rm(join(gitFolder, NOTE_FILE), { force: true });
  return note ?? '';
}
