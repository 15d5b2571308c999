import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { SharedRequests } from '../../../../../../base/common/single-flight';
import {
  describeGitLockHolder,
  findGitFolder,
  getBranchName,
  getIndexLockPath,
  getNameOfUnfinishedGitOperation,
  isChatWorktree,
  readCurrentBranch,
  removeStaleLock,
  returnOnGitError,
} from '../../../../../../base/node/git';
import { deleteFileOrFolder } from '../../../../../../base/node/remove-tree';
import { readCheckedOutBranch } from '../branch-names';
import { copyChatRecords, recordCopiedUserChanges } from '../own-work/carried-files';
import { deleteChatRecords } from '../own-work/chat-records';
import { run } from '../run-command';
import {
  checkOutFiles,
  copyUncommittedFiles,
  listUncommittedFiles,
  type UncommittedFiles,
} from './carry-changes';

const MAX_ATTEMPTS = 20;
const LOCK_TIMEOUT_MS = 60_000;
const PAUSE_MS = 100;

/** The commit and the branch that are checked out. */
export interface CheckoutHead {
  /** Null before the first commit. */
  commit: string | null;
  /** Null if no branch is checked out. */
  branch: string | null;
}

export async function readHead(folder: string): Promise<CheckoutHead> {
  const currentBranch = await readCurrentBranch(folder);
  if (currentBranch)
    return { commit: currentBranch.commit, branch: getBranchName(currentBranch.ref) };
  const command = ['rev-parse', 'HEAD', '--symbolic-full-name', 'HEAD'];
  const output = await run('git', command, folder).catch(returnOnGitError(''));
  const [commit, ref] = output.split('\n');
  if (commit && ref) return { commit, branch: ref === 'HEAD' ? null : getBranchName(ref) };
  return { commit: commit || null, branch: await readCheckedOutBranch(folder) };
}

/** Returns the old commit that `git bisect` has checked out in a folder, or null if there is none. */
export async function getCommitCheckedOutByBisect(folder: string): Promise<string | null> {
  if (getNameOfUnfinishedGitOperation(folder) !== 'bisect') return null;
  const { branch, commit } = await readHead(folder);
  return branch ? null : commit;
}

/** Returns a string that changes whenever git writes the checkout's index file. */
async function readIndexVersion(checkout: string): Promise<string> {
  const gitFolder = findGitFolder(checkout) ?? checkout;
  try {
    const { ino, mtimeNs, size } = await stat(join(gitFolder, 'index'), { bigint: true });
    return `${ino} ${mtimeNs} ${size}`;
  } catch {
    return '';
  }
}

/** Waits until no git process is changing the checkout. Throws after a minute. */
export async function waitUntilIndexIsUnlocked(folder: string): Promise<void> {
  const lock = getIndexLockPath(folder);
  const deadline = Date.now() + LOCK_TIMEOUT_MS;
  while (!(await removeStaleLock(lock))) {
    if (Date.now() >= deadline) {
      const program = await describeGitLockHolder(lock, folder);
      throw new Error(`${program} is still changing the project. Wait for it to stop, then retry.`);
    }
    await sleep(PAUSE_MS);
  }
}

/** Removes all files from a worktree. */
async function clear(worktree: string): Promise<void> {
  const names = (await readdir(worktree)).filter((name) => name !== '.git');
  for (const name of names) await deleteFileOrFolder(join(worktree, name));
  await run('git', ['read-tree', '--empty'], worktree);
}

/** The state that a checkout has before it is copied to a new worktree. */
export interface CheckoutState {
  /** A string that changes whenever git writes the index file. */
  version: string;
  head: CheckoutHead;
  uncommittedFiles: Promise<UncommittedFiles>;
}

const listings = new SharedRequests<UncommittedFiles>();

/**
 * Reads the state of a checkout, so that it can be copied to a new worktree. If several chats start at the same time,
 * the list of uncommitted changes is read only once.
 */
export async function readCheckoutState(checkout: string): Promise<CheckoutState> {
  await waitUntilIndexIsUnlocked(checkout);
  const version = await readIndexVersion(checkout);
  const head = await readHead(checkout);
  const uncommittedFiles = listings.ask(checkout, () => listUncommittedFiles(checkout));
  // Prevents an unhandled rejection. Callers that await the list still get the error.
  uncommittedFiles.catch(() => {});
  return { version, head, uncommittedFiles };
}

/** Returns whether a checkout still has the state that was read before. Git may have changed it since. */
async function isUnchanged(checkout: string, { version, head }: CheckoutState): Promise<boolean> {
  await waitUntilIndexIsUnlocked(checkout);
  const { commit, branch } = await readHead(checkout);
  if (commit !== head.commit || branch !== head.branch) return false;
  return (await readIndexVersion(checkout)) === version;
}

/**
 * Records which changes in a new worktree are the user's own. A failure is only logged, because the chat can work
 * without this.
 */
async function recordCopiedChanges(
  source: string,
  worktree: string,
  { gone, toCopy, added, submodules }: UncommittedFiles,
  copyProgress: { commit: string; whenCopied: Promise<void> },
): Promise<void> {
  const changes = {
    files: [...new Set([...gone, ...toCopy])],
    added,
    submodules: submodules.map(({ name }) => name),
  };
  if (changes.files.length === 0 && changes.submodules.length === 0) return;
  try {
    if (isChatWorktree(source)) await copyChatRecords(source, worktree);
    else {
      await recordCopiedUserChanges(source, worktree, changes, {
        ...copyProgress,
        omittedFiles: new Set(gone),
      });
    }
  } catch (error) {
    console.warn(
      `Failed to record the user as the author of the changes copied to ${worktree}:`,
      error,
    );
  }
}

/** Copies the state of a checkout to a worktree. Returns the error if the uncommitted changes could not be copied. */
async function copyState(
  source: string,
  worktree: string,
  { head: { commit }, uncommittedFiles }: CheckoutState,
): Promise<Error | undefined> {
  const checkout: Promise<unknown> = commit ? checkOutFiles(worktree, commit) : Promise.resolve();
  const copyChanges = async () => {
    const files = await uncommittedFiles;
    const copy = checkout.then(() => copyUncommittedFiles(source, worktree, files));
    const copyProgress = commit && { commit, whenCopied: copy };
    await Promise.all([
      copy,
      copyProgress && recordCopiedChanges(source, worktree, files, copyProgress),
    ]);
  };
  // Checks out the commit and reads the uncommitted changes at the same time, because both take long in a large
  // project.
  const [copyError] = await Promise.all([
    copyChanges().then(
      () => undefined,
      (error: Error) => error,
    ),
    checkout,
  ]);
  return copyError;
}

/**
 * Copies the commit and the files of a checkout to a new worktree. If git changes the checkout in the meantime, starts
 * again. Git writes files first, then the index and HEAD, so the copy is complete if index and HEAD are still the same.
 * Returns the commit and the branch that are checked out in `sourceCheckout`.
 */
export async function copyCheckoutState(
  sourceCheckout: string,
  worktree: string,
  initialState = readCheckoutState(sourceCheckout),
): Promise<CheckoutHead> {
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt += 1) {
    const isFirstAttempt = attempt === 1;
    if (!isFirstAttempt) await clear(worktree);
    // Deletes the records of an earlier worktree with the same path.
    await deleteChatRecords(worktree);
    const state = await (isFirstAttempt ? initialState : readCheckoutState(sourceCheckout));
    const copyError = await copyState(sourceCheckout, worktree, state);
    // Report the error only if the checkout is unchanged. Otherwise, another git command may have caused it, so try
    // again.
    if (await isUnchanged(sourceCheckout, state)) {
      if (copyError) throw copyError;
      return state.head;
    }
  }
  throw new Error(
    'Git commands keep changing the project. Wait until they have finished, then try again.',
  );
}
