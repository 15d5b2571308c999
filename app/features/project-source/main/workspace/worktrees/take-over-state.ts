import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { SharedRequests } from '../../../../../../base/common/single-flight';
import {
  describeGitLockHolder,
  findGitFolder,
  findUnfinishedOperation,
  getBranchName,
  getIndexLockPath,
  isChatWorktree,
  readCurrentBranch,
  removeStaleLock,
  returnOnGitError,
} from '../../../../../../base/node/git';
import { removeTree } from '../../../../../../base/node/remove-tree';
import { checkedOutBranch } from '../branch-names';
import { copyChatRecords, saveCarriedChanges } from '../own-work/carried-files';
import { deleteChatRecords } from '../own-work/chat-records';
import { run } from '../run';
import { checkOutFiles, copyOpenFiles, listOpenFiles, type OpenFiles } from './carry-changes';

const MOST_BEGINNINGS = 20;
const PATIENCE_MS = 60_000;
const PAUSE_MS = 100;

/** The commit and the branch that are checked out. */
export interface CheckoutHead {
  /** Null before the first commit. */
  commit: string | null;
  /** Null if no branch is checked out. */
  branch: string | null;
}

export async function readHead(folder: string): Promise<CheckoutHead> {
  const written = await readCurrentBranch(folder);
  if (written) return { commit: written.commit, branch: getBranchName(written.ref) };
  const read = ['rev-parse', 'HEAD', '--symbolic-full-name', 'HEAD'];
  const [commit, ref] = (await run('git', read, folder).catch(returnOnGitError(''))).split('\n');
  if (commit && ref) return { commit, branch: ref === 'HEAD' ? null : getBranchName(ref) };
  // This is reached if there is no commit yet, or if another ref is also called HEAD.
  return { commit: commit || null, branch: await checkedOutBranch(folder) };
}

/** Returns the old commit that `git bisect` has checked out in a folder, or null if there is none. */
export async function findBisectedCommit(folder: string): Promise<string | null> {
  if (findUnfinishedOperation(folder) !== 'bisect') return null;
  const { branch, commit } = await readHead(folder);
  return branch ? null : commit;
}

/** Returns a text that changes whenever git writes the index file. */
const readIndexVersion = (index: string): Promise<string> =>
  stat(index, { bigint: true }).then(
    ({ ino, mtimeNs, size }) => `${ino} ${mtimeNs} ${size}`,
    () => '',
  );

/** Waits until no git process is changing the checkout. Throws after a minute. */
export async function waitForGit(folder: string): Promise<void> {
  const lock = getIndexLockPath(folder);
  const until = Date.now() + PATIENCE_MS;
  for (; !(await removeStaleLock(lock)); await sleep(PAUSE_MS)) {
    if (Date.now() < until) continue;
    const who = await describeGitLockHolder(lock, folder);
    throw new Error(`${who} is still changing the project. Wait for it to stop, then retry.`);
  }
}

/** Removes all files from a worktree. */
async function clear(worktree: string): Promise<void> {
  const names = (await readdir(worktree)).filter((name) => name !== '.git');
  for (const name of names) await removeTree(join(worktree, name));
  await run('git', ['read-tree', '--empty'], worktree);
}

/** The state of a checkout when copying it to a new worktree starts. */
export interface Beginning {
  /** A text that changes whenever git writes the index file. */
  version: string;
  head: CheckoutHead;
  open: Promise<OpenFiles>;
}

const listings = new SharedRequests<OpenFiles>();
const indexOf = (source: string) => join(findGitFolder(source) ?? source, 'index');

/**
 * Starts to read the state of a checkout, before the new worktree exists. Chats that start at the same time share the
 * list of uncommitted changes.
 */
export async function beginTakeOver(checkout: string): Promise<Beginning> {
  await waitForGit(checkout);
  const version = await readIndexVersion(indexOf(checkout));
  const head = await readHead(checkout);
  const open = listings.ask(checkout, () => listOpenFiles(checkout));
  // Prevents an unhandled rejection. Callers that await the list still get the error.
  open.catch(() => {});
  return { version, head, open };
}

/** Copies the state of a checkout to a worktree. Returns the error if the uncommitted changes could not be copied. */
async function copyState(
  source: string,
  worktree: string,
  { head: { commit }, open }: Beginning,
): Promise<Error | undefined> {
  const checkout = commit ? checkOutFiles(worktree, commit) : undefined;
  const takeAlong = async () => {
    const files = await open;
    const whenThere = Promise.resolve(checkout).then(() => copyOpenFiles(source, worktree, files));
    const names = [...new Set([...files.gone, ...files.toCopy])];
    const submodules = files.submodules.map(({ name }) => name);
    const carried = { files: names, added: files.added, submodules };
    if (!commit || names.length + submodules.length === 0) return whenThere;
    // Records which changes are the user's own. A failure is only logged, because the chat can work without this.
    const note = isChatWorktree(source)
      ? copyChatRecords(source, worktree)
      : saveCarriedChanges(source, worktree, carried, {
          commit,
          whenThere,
          gone: new Set(files.gone),
        });
    const noted = note.catch((error) =>
      console.warn(`What was taken along to ${worktree} could not be noted:`, error),
    );
    await Promise.all([whenThere, noted]);
  };
  // Checks out the commit and reads the uncommitted changes at the same time, because both take long in a large
  // project.
  const [failure] = await Promise.all([
    takeAlong().then(
      () => undefined,
      (error: Error) => error,
    ),
    checkout,
  ]);
  return failure;
}

/**
 * Copies the commit and the files of a checkout to a new worktree. If git changes the checkout in the meantime, starts
 * again. Git writes files first, then the index and HEAD, so the copy is complete if index and HEAD are still the same.
 * Returns the commit and the branch that are checked out in `sourceCheckout`.
 */
export async function takeOverState(
  sourceCheckout: string,
  worktree: string,
  initialState = beginTakeOver(sourceCheckout),
): Promise<CheckoutHead> {
  for (let count = 1; count <= MOST_BEGINNINGS; count += 1) {
    if (count > 1) await clear(worktree);
    // Deletes notes about an earlier worktree with the same path.
    await deleteChatRecords(worktree);
    const beginning = await (count > 1 ? beginTakeOver(sourceCheckout) : initialState);
    const { version, head } = beginning;
    const failure = await copyState(sourceCheckout, worktree, beginning);
    await waitForGit(sourceCheckout);
    const current = await readHead(sourceCheckout);
    const hasStayed =
      current.commit === head.commit &&
      current.branch === head.branch &&
      (await readIndexVersion(indexOf(sourceCheckout))) === version;
    if (!hasStayed) continue;
    if (failure) throw failure;
    return head;
  }
  throw new Error('Git keeps changing the project. Wait for it to stop, then retry.');
}
