import { existsSync } from 'node:fs';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { formatCommandLine } from '../../../../../base/common/quote-for-shell';
import {
  describeGitLockHolder,
  flushNewFolderToDisk,
  GitUnanswered,
  getIndexLockPath,
  getNameOfUnfinishedGitOperation,
  hasGitCommandSucceeded,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import { isLocalDiskFullMessage } from '../../../../shared/ipc-failure';
import { fetchPinnedGitBranch } from '../custody/pinned-fetch';
import { isInSubmodule } from '../publishing/nested-repositories';
import { explainTemporaryFailure } from '../publishing/push-failure';
import { findCheckout } from '../workspace/worktrees/checkout';
import { readHead } from '../workspace/worktrees/copy-checkout-state';
import { fastForward, fetchAndFastForward } from './fast-forward';
import { describeFilesBlockingMerge } from './files-blocking-merge';
import { findPullRequestRemote, type PullRequestRemote } from './merge-remote';
import { markBranchAsUpToDate } from './pending-updates';
import { fastForwardProjectFolder, type ReplacedUserFiles } from './replace-carried-files';
import {
  isTemporaryWriteError,
  UNREPLACEABLE_FILE,
  undoIncompleteMerge,
} from './restore-partial-merge';
import { updateSubmodules } from './update-submodules';

/** The result of updating the project folder after a merge. */
type ProjectFolderUpdate =
  /** `replaced` names the user's files that were replaced by their merged versions. */
  | { isUpdated: true; replaced: ReplacedUserFiles[] }
  /**
   * The reason and the next step are texts for the user. `lacksSubmodule` means that everything except a submodule was
   * updated.
   */
  | { isUpdated: false; reason: string; nextStep: string; lacksSubmodule?: true };

const UPDATE_WITH_NEXT_CHAT = 'Your project folder will be updated when you start your next chat.';

const contains = (root: string, commit: string, other: string): Promise<boolean> =>
  hasGitCommandSucceeded(runGit(['merge-base', '--is-ancestor', other, commit], root));

/** Returns whether the update has failed for a temporary reason: git was stopped, or couldn't write a file. */
const mayWorkLater = (error: unknown): boolean =>
  error instanceof GitUnanswered || isTemporaryWriteError(getErrorMessage(error));

/** Fast-forwards the checked-out branch to the merged commit. Returns the user's files that were replaced. */
async function moveForward(folder: string, commit: string): Promise<ReplacedUserFiles[]> {
  if (await contains(folder, 'HEAD', commit)) return [];
  if (!(await contains(folder, commit, 'HEAD'))) throw new Error('it has unpushed commits.');
  try {
    await fastForward(folder, commit);
    return [];
  } catch (error) {
    if (!mayWorkLater(error)) return fastForwardProjectFolder(folder, commit);
    await undoIncompleteMerge(folder, commit, getErrorMessage(error));
    throw error;
  }
}

/**
 * Fetches a merged branch for a project folder that has another branch checked out. The folder's files aren't changed.
 * The returned next step suggests `git merge`, which needs the fetched commits.
 */
async function fetchWithoutUpdating(
  repoRoot: string,
  remote: PullRequestRemote,
  mergedBranch: string,
  currentBranch: string | null,
): Promise<ProjectFolderUpdate> {
  await fetchPinnedGitBranch(repoRoot, remote, mergedBranch);
  // Marks the branch as up to date so that it isn't updated automatically. Instead, the user will be asked to merge.
  await markBranchAsUpToDate(repoRoot, mergedBranch);
  // No branch is checked out during a rebase, for example.
  const operation = currentBranch ? null : getNameOfUnfinishedGitOperation(repoRoot);
  const checkedOut = currentBranch ? `the branch ${currentBranch}` : 'a detached HEAD';
  const reason = operation ? `a ${operation} is in progress there.` : `it is on ${checkedOut}.`;

  const remoteBranch = `${remote.name}/${mergedBranch}`;
  const requestToMoveFiles = await describeFilesBlockingMerge(
    repoRoot,
    `refs/remotes/${remoteBranch}`,
  );
  const mergeRequest = currentBranch
    ? `To merge the new commits into ${currentBranch}, run git merge ${remoteBranch} in the project folder.`
    : `Switch the project folder to ${mergedBranch}, then run git merge ${remoteBranch}.`;
  return { isUpdated: false, reason, nextStep: `${requestToMoveFiles} ${mergeRequest}`.trim() };
}

/** Explains why a submodule wasn't updated with the project folder, and what the user can do about it. */
async function describeOutdatedSubmodule(
  repoRoot: string,
  name: string,
): Promise<ProjectFolderUpdate> {
  const incomplete = { isUpdated: false, lacksSubmodule: true } as const;
  if (await isInSubmodule(repoRoot, name)) {
    const reason = `its submodule ${name} does not have the new files yet.`;
    return {
      ...incomplete,
      reason,
      nextStep: 'Run git submodule update --init in the project folder.',
    };
  }
  return {
    ...incomplete,
    reason: `the files of ${name}, a separate Git repository, are missing.`,
    nextStep: `These files are only in the copy of the project in which ${name} was committed, for example a chat’s worktree. To add them to the project, move ${name}/.git out of that copy, run git rm --cached ${name} there, and commit ${name}.`,
  };
}

/** Explains a failed update. `nextStep` is used for errors that don't have a next step of their own. */
async function describeFailure(
  error: unknown,
  repoRoot: string,
  nextStep: string,
): Promise<ProjectFolderUpdate> {
  const message = getErrorMessage(error);
  const retriedLater = { isUpdated: false, nextStep: UPDATE_WITH_NEXT_CHAT } as const;
  if (isLocalDiskFullMessage(message)) {
    return {
      isUpdated: false,
      reason: 'the disk is full.',
      nextStep: `Free some space. ${UPDATE_WITH_NEXT_CHAT}`,
    };
  }
  if (error instanceof GitUnanswered) return { ...retriedLater, reason: 'git did not respond.' };

  const [, file, cause = ''] = UNREPLACEABLE_FILE.exec(message) ?? [];
  if (file) {
    return {
      isUpdated: false,
      reason: `${file} can't be replaced (${cause.toLowerCase()}).`,
      nextStep: `To let Vostrel replace ${file}, make the file and its folder writable, or close programs that use the file. ${UPDATE_WITH_NEXT_CHAT}`,
    };
  }
  if (explainTemporaryFailure(message)) {
    return { ...retriedLater, reason: 'the remote is not available.' };
  }

  const lock = repoRoot && getIndexLockPath(repoRoot);
  const isLocked = lock && existsSync(lock);
  if (!isLocked) return { isUpdated: false, reason: message, nextStep };
  const lockHolder = await describeGitLockHolder(lock, repoRoot);
  return { ...retriedLater, reason: `${lockHolder} is using the project folder.` };
}

/**
 * Updates the project folder after a merge into `mergedBranch`, if the folder has this branch checked out. `checkout`
 * can be any checkout of the project. The caller must not hold the project folder's lock. Never throws, because the
 * merge itself has already succeeded, and the caller still has to report it. If the branch can't be fetched or a file
 * can't be written, the update is attempted again later.
 */
export async function updateProjectFolder(
  checkout: string,
  mergedBranch: string,
): Promise<ProjectFolderUpdate> {
  let nextStep = UPDATE_WITH_NEXT_CHAT;
  let repoRoot = '';
  try {
    ({ repoRoot } = await findCheckout(checkout, checkout));
    return await withProjectGitLock(repoRoot, async () => {
      const remote = await findPullRequestRemote(repoRoot);
      const { branch: currentBranch, commit: previousCommit } = await readHead(repoRoot);
      if (currentBranch !== mergedBranch) {
        return fetchWithoutUpdating(repoRoot, remote, mergedBranch, currentBranch);
      }

      let replaced: ReplacedUserFiles[] = [];
      await fetchAndFastForward(repoRoot, remote, mergedBranch, async (root, commit) => {
        try {
          replaced = await moveForward(root, commit);
        } catch (error) {
          if (mayWorkLater(error)) throw error;
          const mergeCommand = `git merge ${remote.name}/${mergedBranch}`;
          const requestToMoveFiles = await describeFilesBlockingMerge(root, commit);
          nextStep = requestToMoveFiles
            ? `${requestToMoveFiles} Then commit any other changes, and run ${mergeCommand}.`
            : `Commit any uncommitted changes in the project folder, then run ${mergeCommand}.`;
          await markBranchAsUpToDate(root, mergedBranch);
          throw error;
        }
        await flushNewFolderToDisk(root);
        await markBranchAsUpToDate(root, mergedBranch);
      });

      const [outdatedSubmodule] = previousCommit
        ? await updateSubmodules(repoRoot, previousCommit)
        : [];
      if (outdatedSubmodule) return describeOutdatedSubmodule(repoRoot, outdatedSubmodule);
      return { isUpdated: true, replaced };
    });
  } catch (error) {
    return describeFailure(error, repoRoot, nextStep);
  }
}

/** Tells the user which files were replaced, and how to restore them. */
function describeReplacedFiles({
  names,
  commit,
  hasSubmodule,
  isStaged,
}: ReplacedUserFiles): string {
  const [first = '', ...others] = names;
  const isOne = others.length === 0;
  const files = isOne ? first : `${first} and ${others.length} more`;
  const restore = ['git', 'restore', `--source=${commit.slice(0, 10)}`];
  if (hasSubmodule) restore.push('--recurse-submodules');
  const command = formatCommandLine([...restore, isOne ? first : 'FILE']);
  const kind = isStaged ? 'staged' : 'uncommitted';
  return `The merge replaced your ${kind} changes in ${files}. Run ${command} to restore them.`;
}

/**
 * Adds an explanation to a merge message, such as “Merged PR #7.”, if the update of the project folder has failed or
 * has replaced files of the user.
 */
export function describeProjectFolderUpdate(
  mergeMessage: string,
  update: ProjectFolderUpdate,
): string {
  if (!update.isUpdated) {
    const folderResult = update.lacksSubmodule
      ? `Your project folder was updated, but ${update.reason}`
      : `Your project folder was not updated: ${update.reason}`;
    return `${mergeMessage} ${folderResult} ${update.nextStep}`;
  }
  return [mergeMessage, ...update.replaced.map(describeReplacedFiles)].join(' ');
}
