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
import { noteCarriedChanges, passOnNotes } from '../own-work/carried-files';
import { forgetNotes } from '../own-work/chat-notes';
import { run } from '../run';
import { checkOutFiles, copyOpenFiles, listOpenFiles, type OpenFiles } from './carry-changes';

const MOST_BEGINNINGS = 20;
const PATIENCE_MS = 60_000;
const PAUSE_MS = 100;

/** What a checkout has checked out. */
export interface CheckoutHead {
  /** Null before the first commit. */
  commit: string | null;
  /** Null while none is checked out. */
  branch: string | null;
}

export async function readHead(folder: string): Promise<CheckoutHead> {
  const written = await readCurrentBranch(folder);
  if (written) return { commit: written.commit, branch: branchNameOf(written.ref) };
  const read = ['rev-parse', 'HEAD', '--symbolic-full-name', 'HEAD'];
  const [commit, ref] = (await run('git', read, folder).catch(returnOnGitError(''))).split('\n');
  if (commit && ref) return { commit, branch: ref === 'HEAD' ? null : branchNameOf(ref) };
  // Before the first commit, or where something else is called HEAD, too.
  return { commit: commit || null, branch: await checkedOutBranch(folder) };
}

/** The old commit that `git bisect` has checked out in a folder; null where it has none. */
export async function findBisectedCommit(folder: string): Promise<string | null> {
  if (findUnfinishedOperation(folder) !== 'bisect') return null;
  const { branch, commit } = await readHead(folder);
  return branch ? null : commit;
}

/** Git writes its list of files anew whenever it has changed them. */
const versionOf = (index: string): Promise<string> =>
  stat(index, { bigint: true }).then(
    ({ ino, mtimeNs, size }) => `${ino} ${mtimeNs} ${size}`,
    () => '',
  );

export async function waitForGit(folder: string): Promise<void> {
  const lock = indexLockOf(folder);
  const until = Date.now() + PATIENCE_MS;
  for (; !(await removeStaleLock(lock)); await sleep(PAUSE_MS)) {
    if (Date.now() < until) continue;
    const who = await describeLockHolder(lock, folder);
    throw new Error(`${who} is still changing the project. Wait for it to stop, then retry.`);
  }
}

/** Back to a worktree without a file. */
async function clear(worktree: string): Promise<void> {
  const names = (await readdir(worktree)).filter((name) => name !== '.git');
  for (const name of names) await removeTree(join(worktree, name));
  await run('git', ['read-tree', '--empty'], worktree);
}

/** What a checkout has when another one begins to take it over. */
export interface Beginning {
  /** Of git's list of files. */
  version: string;
  head: CheckoutHead;
  open: Promise<OpenFiles>;
}

const listings = new SharedRequests<OpenFiles>();
const indexOf = (source: string) => join(gitFolderOf(source) ?? source, 'index');

/** Can be called before there is a worktree. Chats that begin together share the list of open files. */
export async function beginTakeOver(source: string): Promise<Beginning> {
  await waitForGit(source);
  const version = await versionOf(indexOf(source));
  const head = await readHead(source);
  const open = listings.ask(source, () => listOpenFiles(source));
  // Whoever waits for it hears of its failure.
  open.catch(() => {});
  return { version, head, open };
}

/** Answers why what differs from the commit could not be copied, if it could not. */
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
    // The chat itself does without the note.
    const note = isChatWorktree(source)
      ? passOnNotes(source, worktree)
      : noteCarriedChanges(source, worktree, carried, {
          commit,
          whenThere,
          gone: new Set(files.gone),
        });
    const noted = note.catch((error) =>
      console.warn(`What was taken along to ${worktree} could not be noted:`, error),
    );
    await Promise.all([whenThere, noted]);
  };
  // Each takes long in a large project.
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
 * Gives a fresh worktree the commit and the files of another checkout, in which other programs go on
 * meanwhile. Git changes files first, then its list of them, and its head last: a copy counts only
 * when all of that was the same before and after. Answers what was checked out there.
 */
export async function takeOverState(
  source: string,
  worktree: string,
  begun = beginTakeOver(source),
): Promise<CheckoutHead> {
  for (let count = 1; count <= MOST_BEGINNINGS; count += 1) {
    if (count > 1) await clear(worktree);
    // Another chat's folder can have had the same name.
    await forgetNotes(worktree);
    const beginning = await (count > 1 ? beginTakeOver(source) : begun);
    const { version, head } = beginning;
    const failure = await copyState(source, worktree, beginning);
    await waitForGit(source);
    const now = await readHead(source);
    const hasStayed =
      now.commit === head.commit &&
      now.branch === head.branch &&
      (await versionOf(indexOf(source))) === version;
    if (!hasStayed) continue;
    if (failure) throw failure;
    return head;
  }
  throw new Error('Git keeps changing the project. Wait for it to stop, then retry.');
}
