import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { SharedRequests } from '../../../../../../base/common/single-flight';
import {
  branchNameOf,
  describeLockHolder,
  findUnfinishedOperation,
  gitFolderOf,
  indexLockOf,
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

/** The commit and the branch that a checkout has checked out. */
export interface CheckoutHead {
  /** Null before the first commit. */
  commit: string | null;
  /** Null if no branch is checked out. */
  branch: string | null;
}

export async function readHead(folder: string): Promise<CheckoutHead> {
  const written = await readCurrentBranch(folder);
  if (written) return { commit: written.commit, branch: branchNameOf(written.ref) };
  const read = ['rev-parse', 'HEAD', '--symbolic-full-name', 'HEAD'];
  const [commit, ref] = (await run('git', read, folder).catch(returnOnGitError(''))).split('\n');
  if (commit && ref) return { commit, branch: ref === 'HEAD' ? null : branchNameOf(ref) };
  // This is reached before the first commit, or if another ref is also called HEAD.
  return { commit: commit || null, branch: await checkedOutBranch(folder) };
}

/** Returns the old commit that `git bisect` has checked out in a folder, or null if there is none. */
export async function findBisectedCommit(folder: string): Promise<string | null> {
  if (findUnfinishedOperation(folder) !== 'bisect') return null;
  const { branch, commit } = await readHead(folder);
  return branch ? null : commit;
}

/** Returns the version of an index file, which changes whenever git writes the file. */
const readIndexVersion = (index: string): Promise<string> =>
  stat(index, { bigint: true }).then(
    ({ ino, mtimeNs, size }) => `${ino} ${mtimeNs} ${size}`,
    () => '',
  );

/** Waits until no other process is changing the checkout. Throws after a minute. */
export async function waitForGit(folder: string): Promise<void> {
  const lock = indexLockOf(folder);
  const until = Date.now() + PATIENCE_MS;
  for (; !(await removeStaleLock(lock)); await sleep(PAUSE_MS)) {
    if (Date.now() < until) continue;
    const who = await describeLockHolder(lock, folder);
    throw new Error(`${who} is still changing the project. Wait for it to stop, then retry.`);
  }
}

/** Removes all files from a worktree. */
async function clear(worktree: string): Promise<void> {
  const names = (await readdir(worktree)).filter((name) => name !== '.git');
  for (const name of names) await removeTree(join(worktree, name));
  await run('git', ['read-tree', '--empty'], worktree);
}

/** The state of a checkout at the moment when another one begins to take it over. */
export interface Beginning {
  /** The version of the index file. */
  version: string;
  head: CheckoutHead;
  open: Promise<OpenFiles>;
}

const listings = new SharedRequests<OpenFiles>();
const indexOf = (source: string) => join(gitFolderOf(source) ?? source, 'index');

/**
 * Starts to read the state of a checkout for a new worktree, which needn't exist yet. Chats that start at the same time
 * share the list of uncommitted changes.
 */
export async function beginTakeOver(source: string): Promise<Beginning> {
  await waitForGit(source);
  const version = await readIndexVersion(indexOf(source));
  const head = await readHead(source);
  const open = listings.ask(source, () => listOpenFiles(source));
  // The error is reported to those who wait for the result.
  open.catch(() => {});
  return { version, head, open };
}

/** Copies a checkout's state to a worktree. Returns the error if its uncommitted changes could not be copied. */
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
    // The chat also works without this note.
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
  // Both steps take long in a large project, so they run at the same time.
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
 * Gives a new worktree the commit and the files of another checkout, which other programs may be changing. Git first
 * changes files, then the index, and HEAD last. The copy is therefore repeated until index and HEAD are the same before
 * and after it. Returns the commit and the branch that are checked out in `source`.
 */
export async function takeOverState(
  source: string,
  worktree: string,
  begun = beginTakeOver(source),
): Promise<CheckoutHead> {
  for (let count = 1; count <= MOST_BEGINNINGS; count += 1) {
    if (count > 1) await clear(worktree);
    // An earlier worktree may have had the same path.
    await deleteChatRecords(worktree);
    const beginning = await (count > 1 ? beginTakeOver(source) : begun);
    const { version, head } = beginning;
    const failure = await copyState(source, worktree, beginning);
    await waitForGit(source);
    const current = await readHead(source);
    const hasStayed =
      current.commit === head.commit &&
      current.branch === head.branch &&
      (await readIndexVersion(indexOf(source))) === version;
    if (!hasStayed) continue;
    if (failure) throw failure;
    return head;
  }
  throw new Error('Git keeps changing the project. Wait for it to stop, then retry.');
}
