import {
  type PausableWork,
  runWithoutBlockingEventLoop,
} from '../../../../../base/common/pausable-work';
import { findProgram } from '../../../../../base/node/find-program';
import {
  GIT_LIST_MAX_OUTPUT_BYTES,
  getCheckoutRoot,
  hasGitCommandSucceeded,
  hasGitEntry,
  isChatWorktree,
  isIgnoredByGit,
  isPrivateEnvFile,
  returnOnGitError,
  runGit,
  runGitAndSplitOutputAtNul,
} from '../../../../../base/node/git';
import { findWhatMakesProjectPublishable } from '../../../../../base/node/project/find-app';
import { readProjectCommands } from '../../../../../base/node/project/project-commands';
import { getProjectFiles, type ProjectFiles } from '../../../../../base/node/project/project-files';
import { explainHowToPublish } from '../../../../../base/node/project/publishing-instructions';
import { MAX_NAMES_IN_QUESTION } from '../../contract/git-actions';
import type { PublishPlan } from '../../contract/publishing';
import {
  findPushTarget,
  PublishPreparationError,
  TRUNKS,
} from '../publishing/github-publish-state';
import { readCheckoutStateForCommit } from '../publishing/publish-state';
import { readCheckedOutBranch } from '../workspace/branch-names';
import { decodeGitPath } from '../workspace/checkpoints/checkpoint-git';
import { detectDefaultBranch } from '../workspace/default-branch';
import { excludePlainMerges } from '../workspace/own-work/changed-lines';
import type { UserCommits } from '../workspace/own-work/user-commits';
import {
  createFailureIfUserRemovedCommits,
  findUserCommitsNeedingPushConsent,
  type IsSentToExternalHost,
  listFilesLeftOutOfCommit,
} from '../workspace/own-work/user-consent';
import { findFilesWithUserChanges } from '../workspace/own-work/user-files';
import { readCommitLog } from '../workspace/worktrees/commit-log';
import { findDeploymentBranch } from './publish-from-github';

const MAX_NAMED_LOCAL_FILES = 8;

/** Returns the files of a folder, without those that git ignores. */
function filesOfWorkspace(folder: string): ProjectFiles {
  const files = getProjectFiles(folder);
  return {
    ...files,
    has: async (path) => {
      const exists = await files.has(path);
      return exists && !(await isIgnoredByGit(folder, path));
    },
  };
}

/** Returns the files of a branch, which git can read without checking the branch out. */
function filesOfBranch(folder: string, ref: string): ProjectFiles {
  const nameOf = (path: string) => `${ref}:${path}`;
  return {
    read: (path) =>
      runGit(['cat-file', 'blob', nameOf(path)], folder, {
        // Allows a long output, because the file may be the lock file of a package manager.
        maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
      }).catch(returnOnGitError(null)),
    names: (path) =>
      runGitAndSplitOutputAtNul(['ls-tree', '-z', '--name-only', nameOf(path)], folder).catch(
        returnOnGitError([]),
      ),
    has: (path) => hasGitCommandSucceeded(runGit(['cat-file', '-e', nameOf(path)], folder)),
  };
}

/** The branch into which publishing merges the commits of a folder. */
interface MergeTarget {
  branch: string;
  /** The ref with the latest commit of this branch that is known on this computer. */
  ref: string;
}

/**
 * Returns the branch into which publishing merges the folder's commits. Returns null if the folder has no git
 * repository, or if this branch is checked out there.
 */
export async function findMergeTarget(
  workspace: string,
  isPushedToGitHub: boolean,
): Promise<MergeTarget | null> {
  if (!hasGitEntry(workspace)) return null;
  const currentBranch = await readCheckedOutBranch(workspace);
  if (!isPushedToGitHub) {
    const branch = await detectDefaultBranch(workspace);
    return branch && branch !== currentBranch ? { branch, ref: `refs/heads/${branch}` } : null;
  }

  const git = (...args: string[]) => runGit(args, workspace);
  const localBranch = currentBranch ?? '';
  // If the project has no remote yet, publishing creates a repository on GitHub and adds it as `origin`.
  const { remote, branch: pushedBranch } = await findPushTarget(git, localBranch, {
    allowUnpushed: true,
  }).catch(returnOnGitError({ remote: 'origin', branch: localBranch }));
  if (TRUNKS.includes(pushedBranch)) return null;
  const branch = await findDeploymentBranch(workspace, { remoteUrl: remote, remoteName: remote });
  const trackingRef = `refs/remotes/${remote}/${branch}`;
  const isFetched = await hasGitCommandSucceeded(git('rev-parse', '--verify', trackingRef));
  return { branch, ref: isFetched ? trackingRef : `refs/heads/${branch}` };
}

type FindMergeTarget = () => Promise<MergeTarget | null>;

interface AppFiles {
  files: ProjectFiles;
  /**
   * What makes the project publishable. “build” means that the project must be built to find out. Null means that there
   * is nothing to publish.
   */
  kind: Awaited<ReturnType<typeof findWhatMakesProjectPublishable>>;
}

/** Looks for an app in the folder and in the deployed branch, because publishing merges the two. */
async function findAppFiles(workspace: string, findTarget: FindMergeTarget): Promise<AppFiles> {
  const files = filesOfWorkspace(workspace);
  const kind = await findWhatMakesProjectPublishable(files);
  if (kind === 'files') return { files, kind };
  const target = await findTarget();
  if (!target) return { files, kind };

  const mainFiles = filesOfBranch(workspace, target.ref);
  const mainKind = await findWhatMakesProjectPublishable(mainFiles);
  return !kind || mainKind === 'files' ? { files: mainFiles, kind: mainKind } : { files, kind };
}

/**
 * Returns true if the folder contains an app, or will contain one after the merge into the deployed branch. Returns
 * false if only the build can show whether there is an app. If it is already certain that there is no app, throws an
 * error that tells the user what to do.
 */
export async function hasPublishableAppBeforeBuild(
  workspace: string,
  findTarget: FindMergeTarget,
): Promise<boolean> {
  const { files, kind } = await findAppFiles(workspace, findTarget);
  if (!kind) {
    const explanation = await explainHowToPublish(filesOfWorkspace(workspace));
    throw new PublishPreparationError('NO_APP', explanation);
  }
  const { install, build, prepare } = await readProjectCommands(files);
  const needsNpm = Boolean(install ?? build ?? prepare);
  if (needsNpm && !findProgram('npm')) {
    throw new PublishPreparationError(
      'NPM_MISSING',
      'This project is built with npm, which is not installed. Install Node.js, then publish again.',
    );
  }
  return kind === 'files';
}

/**
 * Returns whether a file is in one of these folders, whose paths end with a slash. Doesn't compare the file with each
 * folder, because there may be thousands of both.
 */
function isInAnyFolder(path: string, folders: ReadonlySet<string>): boolean {
  for (let end = path.indexOf('/'); end >= 0; end = path.indexOf('/', end + 1)) {
    if (folders.has(path.slice(0, end + 1))) return true;
  }
  return false;
}

/** Lists the files that publishing will commit, or returns null for a folder without git. */
async function listFilesToCommit(workspace: string): Promise<string[] | null> {
  if (!hasGitEntry(workspace)) return null;
  const { changedFiles } = await readCheckoutStateForCommit(workspace, {
    withoutSubmoduleFiles: true,
  });
  const newFolders = new Set(changedFiles.filter((path) => path.endsWith('/')));
  if (newFolders.size === 0) return changedFiles;
  // Git lists new folders without their files, but the user must see which files will be published.
  const list = ['ls-files', '--others', '--exclude-standard', '-z'];
  const newFiles = await runGitAndSplitOutputAtNul(list, getCheckoutRoot(workspace));
  return [
    ...changedFiles.filter((path) => !newFolders.has(path)),
    ...newFiles.filter((path) => isInAnyFolder(path, newFolders) && !isPrivateEnvFile(path)),
  ];
}

function* decodeNames(files: Iterable<string>): PausableWork<ReadonlySet<string>> {
  const names = new Set<string>();
  for (const file of files) {
    yield;
    names.add(decodeGitPath(file));
  }
  return names;
}

/**
 * Moves the user's own files to the beginning of the list, because the user may not want to publish them. Removes files
 * that the user has already excluded.
 */
async function sortOwnFilesFirst(
  workspace: string,
  changedFiles: readonly string[],
  isSent: IsSentToExternalHost,
): Promise<string[]> {
  const userFiles = await findFilesWithUserChanges(workspace);
  const userNames = await runWithoutBlockingEventLoop(decodeNames(userFiles.keys()));
  const excluded = await listFilesLeftOutOfCommit(workspace, isSent);
  const included = changedFiles.filter((path) => !excluded.has(path));
  return [
    ...included.filter((path) => userNames.has(path)),
    ...included.filter((path) => !userNames.has(path)),
  ];
}

/** Returns the user's own commits that merging this chat would also bring into the deployed branch. */
async function findUserCommitsToMerge(
  workspace: string,
  branch: string,
  target: MergeTarget,
): Promise<PublishPlan['takesAlong']> {
  const mergeBase = runGit(['merge-base', 'HEAD', `refs/heads/${branch}`], workspace);
  const commonCommit = await mergeBase.catch(returnOnGitError(''));
  if (!commonCommit) return null;
  // Lists the commits up to `commonCommit`, except those that are already in the deployed branch.
  const range = [commonCommit, '--not', target.ref, `--remotes=*/${target.branch}`];
  const commits = await excludePlainMerges(workspace, await readCommitLog(workspace, range));
  if (commits.length === 0) return null;
  const subjects = commits.slice(0, MAX_NAMES_IN_QUESTION).map(({ subject }) => subject);
  return { branch, subjects, count: commits.length };
}

/**
 * Returns the branch into which the folder's commits will be merged. Also lists which of these commits are the user's
 * own.
 */
async function findMergeTargetAndUserCommits(
  workspace: string,
  baseBranch: string | null,
  findTarget: FindMergeTarget,
): Promise<Pick<PublishPlan, 'mergesInto' | 'takesAlong'>> {
  const target = await findTarget();
  if (!target) return { mergesInto: null, takesAlong: null };
  // A chat's branch starts from the user's branch, so merging the chat also merges the user's earlier commits.
  const userBranch = isChatWorktree(workspace) ? baseBranch : await readCheckedOutBranch(workspace);
  const takesAlong =
    userBranch && userBranch !== target.branch
      ? await findUserCommitsToMerge(workspace, userBranch, target)
      : null;
  return { mergesInto: target.branch, takesAlong };
}

type SentCommits = Pick<UserCommits, 'branch' | 'commits'>;

/**
 * Returns the user's own commits that would be pushed together with the chat's commits. Throws if the user has removed
 * some of these commits from their branch since the chat began.
 */
async function findUserCommitsToPush(
  workspace: string,
  isSent: IsSentToExternalHost,
): Promise<SentCommits> {
  if (!hasGitEntry(workspace)) return { branch: '', commits: [] };
  const userCommits = await findUserCommitsNeedingPushConsent(workspace, isSent);
  const refusal = createFailureIfUserRemovedCommits(userCommits);
  if (refusal) throw new PublishPreparationError(refusal.code ?? '', refusal.error);
  return userCommits;
}

/**
 * Returns a single list of all commits with the user's own work that would be pushed or merged. It begins with the
 * chat's commits that contain the user's own files, because the user may not know about these commits.
 */
function combineCommits(
  { branch, commits }: SentCommits,
  takenAlong: PublishPlan['takesAlong'],
): PublishPlan['takesAlong'] {
  const subjectsOf = (some: SentCommits['commits']) => some.map(({ subject }) => subject);
  const chatCommits = subjectsOf(commits.filter(({ files }) => files));
  const userCommits = subjectsOf(commits.filter(({ files }) => !files));
  // The user's commits may be in both `userCommits` and `takenAlong`. Only the longer list is used, so that no commit
  // is named twice.
  const includesUserCommits = takenAlong !== null && takenAlong.count >= userCommits.length;
  const userWork = includesUserCommits
    ? takenAlong
    : { branch, subjects: userCommits, count: userCommits.length };
  const count = chatCommits.length + userWork.count;
  if (count === 0) return null;
  const subjects = [...chatCommits, ...userWork.subjects].slice(0, MAX_NAMES_IN_QUESTION);
  return { branch: userWork.branch, subjects, count };
}

/** Returns the preview that the user sees before confirming the publishing. Changes nothing. */
export async function createPublishPlan(
  workspace: string,
  baseBranch: string | null,
  isSentToExternalHost: IsSentToExternalHost,
): Promise<PublishPlan> {
  // Runs the check only once, because several functions need its result.
  const hostCheck = isSentToExternalHost(workspace);
  const getCheckResult = () => hostCheck;
  const mergeTarget = hostCheck.then((isSent) => findMergeTarget(workspace, isSent));
  const getMergeTarget = () => mergeTarget;
  const [isApp, changedFiles, mergeOutlook, sentCommits, areFilesSent] = await Promise.all([
    hasPublishableAppBeforeBuild(workspace, getMergeTarget),
    listFilesToCommit(workspace),
    findMergeTargetAndUserCommits(workspace, baseBranch, getMergeTarget),
    findUserCommitsToPush(workspace, getCheckResult),
    hostCheck,
  ]);
  const changes =
    changedFiles && (await sortOwnFilesFirst(workspace, changedFiles, getCheckResult));
  const maxNames = areFilesSent ? MAX_NAMES_IN_QUESTION : MAX_NAMED_LOCAL_FILES;
  return {
    isApp,
    changes: changes && { names: changes.slice(0, maxNames), count: changes.length },
    isSent: areFilesSent,
    ...mergeOutlook,
    takesAlong: combineCommits(sentCommits, mergeOutlook.takesAlong),
  };
}
