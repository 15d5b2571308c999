import { existsSync } from 'node:fs';
import { messageOf } from '../../../../../base/common/message-of';
import { formatCommandLine } from '../../../../../base/common/quote-for-shell';
import {
  describeGitLockHolder,
  findUnfinishedOperation,
  flushNewFolder,
  GitUnanswered,
  getIndexLockPath,
  hasGitCommandSucceeded,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import { reportsFullLocalDisk } from '../../../../shared/ipc-failure';
import { fetchPinnedGitBranch } from '../custody/pinned-fetch';
import { isInSubmodule } from '../publishing/inner-repository';
import { explainTrouble } from '../publishing/push-failure';
import { findCheckout } from '../workspace/worktrees/checkout';
import { readHead } from '../workspace/worktrees/take-over-state';
import { settleDueUpdate } from './due-updates';
import { askToMoveFiles } from './files-in-the-way';
import { fastForward, followBranch } from './follow-branch';
import { followSubmodules } from './follow-submodules';
import { findMergeRemote } from './merge-remote';
import { type ReplacedFiles, replaceCarriedFiles } from './replace-carried-files';
import { HELD_FILE, isCutShort, takeBackWritten } from './take-back-written';

/** The result of updating the project folder after a merge. */
type ProjectFolderUpdate =
  /** `replaced` names the user's files that were replaced by their merged versions. */
  | { isUpdated: true; replaced: ReplacedFiles | null }
  /**
   * The reason and the next step are texts for the user. `lacksSubmodule` means that everything except a submodule was
   * updated.
   */
  | { isUpdated: false; reason: string; wayOn: string; lacksSubmodule?: true };

const contains = (root: string, commit: string, other: string): Promise<boolean> =>
  hasGitCommandSucceeded(runGit(['merge-base', '--is-ancestor', other, commit], root));

/** Returns whether the same update may succeed later, because git was stopped or couldn't write a file. */
const mayWorkLater = (error: unknown): boolean =>
  error instanceof GitUnanswered || isCutShort(messageOf(error));

/** Fast-forwards the checked-out branch to the merged commit. Returns the user's files that were replaced. */
async function moveForward(folder: string, commit: string): Promise<ReplacedFiles | null> {
  if (await contains(folder, 'HEAD', commit)) return null;
  if (!(await contains(folder, commit, 'HEAD'))) throw new Error('it has commits of its own.');
  return fastForward(folder, commit).then(
    () => null,
    async (error) => {
      if (!mayWorkLater(error)) return replaceCarriedFiles(folder, commit);
      await takeBackWritten(folder, commit, messageOf(error));
      throw error;
    },
  );
}

/**
 * Updates the project folder after a merge into `mergedBranch`, if the folder has this branch checked out. `checkout`
 * can be any checkout of the project. Never throws, because the merge itself has succeeded: the caller shows the result
 * to the user. If the branch can't be fetched or a file can't be written, another attempt follows later. The caller
 * must not hold the project folder's lock.
 */
export async function updateProjectFolder(
  checkout: string,
  mergedBranch: string,
): Promise<ProjectFolderUpdate> {
  let wayOn = 'It follows when your next chat begins.';
  let repoRoot = '';
  try {
    ({ repoRoot } = await findCheckout(checkout, checkout));
    return await withProjectGitLock(repoRoot, async () => {
      const remote = await findMergeRemote(repoRoot);
      const merge = `run git merge ${remote.name}/${mergedBranch}`;
      const { branch: current, commit: before } = await readHead(repoRoot);
      if (current !== mergedBranch) {
        // The user has checked out another branch, which stays as it is. The message suggests `git merge`, which needs
        // the fetched commits.
        await fetchPinnedGitBranch(repoRoot, remote, mergedBranch);
        await settleDueUpdate(repoRoot, mergedBranch);
        const operation = current ? null : findUnfinishedOperation(repoRoot);
        const place = current ? `the branch ${current}` : 'no branch';
        const reason = operation
          ? `a ${operation} there waits to be finished.`
          : `it is on ${place}.`;
        const request = await askToMoveFiles(
          repoRoot,
          `refs/remotes/${remote.name}/${mergedBranch}`,
        );
        const command = current
          ? `To add the merged work there, ${merge}.`
          : `Switch it to ${mergedBranch}, then ${merge}.`;
        wayOn = `${request} ${command}`.trim();
        return { isUpdated: false, reason, wayOn };
      }
      let replaced: ReplacedFiles | null = null;
      await followBranch(repoRoot, remote, mergedBranch, async (root, commit) => {
        replaced = await moveForward(root, commit).catch(async (error) => {
          if (mayWorkLater(error)) throw error;
          const request = await askToMoveFiles(root, commit);
          wayOn = request
            ? `${request} Commit your other changes there, if you have any, then ${merge}.`
            : `Commit your changes there, then ${merge}.`;
          await settleDueUpdate(root, mergedBranch);
          throw error;
        });
        await flushNewFolder(root);
        await settleDueUpdate(root, mergedBranch);
      });
      const [outdated] = before ? await followSubmodules(repoRoot, before) : [];
      if (!outdated) return { isUpdated: true, replaced };
      const lack = { isUpdated: false, lacksSubmodule: true } as const;
      if (await isInSubmodule(repoRoot, outdated)) {
        const reason = `its submodule ${outdated} does not have the new files yet.`;
        return { ...lack, reason, wayOn: 'Run git submodule update --init there.' };
      }
      return {
        ...lack,
        reason: `${outdated} came without its files, as it is a Git repository of its own.`,
        wayOn: `Where it was committed, move ${outdated}/.git elsewhere, run git rm --cached ${outdated} and commit again.`,
      };
    });
  } catch (error) {
    const message = messageOf(error);
    if (reportsFullLocalDisk(message)) {
      wayOn = 'Free some space, and it follows when your next chat begins.';
      return { isUpdated: false, reason: 'the disk is full.', wayOn };
    }
    if (error instanceof GitUnanswered) {
      wayOn = 'It follows when your next chat begins.';
      return { isUpdated: false, reason: 'git gave no answer there.', wayOn };
    }
    const [, held, why = ''] = HELD_FILE.exec(message) ?? [];
    if (held) {
      wayOn =
        'Make it and its folder writable, or close what uses it, and it follows when your next chat begins.';
      return {
        isUpdated: false,
        reason: `${held} can't be replaced (${why.toLowerCase()}).`,
        wayOn,
      };
    }
    if (explainTrouble(message)) {
      wayOn = 'It follows when your next chat begins.';
      return { isUpdated: false, reason: 'the remote could not be read.', wayOn };
    }
    const lock = repoRoot && getIndexLockPath(repoRoot);
    if (!lock || !existsSync(lock)) return { isUpdated: false, reason: message, wayOn };
    // Another program has locked the folder. The update stays recorded, and follows later.
    const reason = `${await describeGitLockHolder(lock, repoRoot)} is changing it.`;
    return {
      isUpdated: false,
      reason,
      wayOn: 'After that, it follows when your next chat begins.',
    };
  }
}

/** Adds what has happened to the project folder to a message about a merge, such as “Merged PR #7.”. */
export function tellOfMerge(mergeMessage: string, update: ProjectFolderUpdate): string {
  if (!update.isUpdated) {
    const outcome = update.lacksSubmodule ? 'was updated, but' : 'was not updated:';
    return `${mergeMessage} Your project folder ${outcome} ${update.reason} ${update.wayOn}`;
  }
  const { replaced } = update;
  if (!replaced) return mergeMessage;
  const [first = '', ...others] = replaced.names;
  const isOne = others.length === 0;
  const files = isOne ? first : `${first} and ${others.length} more`;
  const restore = ['git', 'restore', `--source=${replaced.commit.slice(0, 10)}`];
  const command = formatCommandLine([...restore, isOne ? first : 'FILE']);
  return `${mergeMessage} The merge has taken the place of what you had begun in ${files}; ${command} brings your version back.`;
}
