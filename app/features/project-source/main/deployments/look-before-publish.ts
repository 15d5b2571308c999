import { type PausableWork, runWithoutBlocking } from '../../../../../base/common/pausable-work';
import { findProgram } from '../../../../../base/node/find-program';
import {
  GIT_LIST_MAX_OUTPUT_BYTES,
  hasGitCommandSucceeded,
  hasGitEntry,
  isChatWorktree,
  isIgnoredByGit,
  returnOnGitError,
  runGit,
  runGitListCommand,
} from '../../../../../base/node/git';
import { findEvidenceOfPublishability } from '../../../../../base/node/project/find-app';
import { readProjectCommands } from '../../../../../base/node/project/project-commands';
import { getProjectFiles, type ProjectFiles } from '../../../../../base/node/project/project-files';
import { explainHowToPublish } from '../../../../../base/node/project/publishing-instructions';
import { MAX_NAMES_IN_QUESTION } from '../../contract/git-actions';
import type { PublishOutlook } from '../../contract/publishing';
import { PublishPreparationError } from '../publishing/github-publish-state';
import { readStateForCommit } from '../publishing/publish-state';
import { checkedOutBranch } from '../workspace/branch-names';
import { readablePath } from '../workspace/checkpoints/checkpoint-git';
import { detectDefaultBranch } from '../workspace/default-branch';
import type { UserCommits } from '../workspace/own-work/user-commits';
import {
  explainRemovedCommits,
  findCommitsToAskAbout,
  type IsSent,
  listLeftOutFiles,
} from '../workspace/own-work/user-consent';
import { findUserFiles } from '../workspace/own-work/user-files';

/** The maximum number of changed files that are named if they stay on this computer. */
const MOST_NAMES = 8;

/** Returns the files of a folder, without those that git ignores. */
function filesOfWorkspace(folder: string): ProjectFiles {
  const files = getProjectFiles(folder);
  const isTaken = async (path: string) => !(await isIgnoredByGit(folder, path));
  return { ...files, has: async (path) => (await files.has(path)) && isTaken(path) };
}

function filesOfBranch(folder: string, branch: string): ProjectFiles {
  const nameOf = (path: string) => `refs/heads/${branch}:${path}`;
  return {
    read: (path) =>
      runGit(['cat-file', 'blob', nameOf(path)], folder, {
        // The file may be a long lock file of a package manager.
        maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
      }).catch(returnOnGitError(null)),
    names: (path) =>
      runGitListCommand(['ls-tree', '-z', '--name-only', nameOf(path)], folder).catch(
        returnOnGitError([]),
      ),
    has: (path) => hasGitCommandSucceeded(runGit(['cat-file', '-e', nameOf(path)], folder)),
  };
}

/**
 * Checks that the folder contains an app, or will contain one after the merge into the main branch. Otherwise throws an
 * error that tells the user what to do. Returns false if only the build can show whether there is an app.
 */
export async function assertMakesApp(workspace: string): Promise<boolean> {
  const work = filesOfWorkspace(workspace);
  let files = work;
  let kind = await findEvidenceOfPublishability(files);
  if (kind !== 'files' && hasGitEntry(workspace)) {
    const trunk = await detectDefaultBranch(workspace);
    if (trunk && trunk !== (await checkedOutBranch(workspace))) {
      const merged = filesOfBranch(workspace, trunk);
      const mergedKind = await findEvidenceOfPublishability(merged);
      if (!kind || mergedKind === 'files') [files, kind] = [merged, mergedKind];
    }
  }
  if (!kind) throw new PublishPreparationError('NO_APP', await explainHowToPublish(work));
  const { install, build, prepare } = await readProjectCommands(files);
  if ((install ?? build ?? prepare) && !findProgram('npm')) {
    throw new PublishPreparationError(
      'NPM_MISSING',
      'This project is built with npm, which is not installed. Install Node.js, then publish again.',
    );
  }
  return kind === 'files';
}

/** Lists the changes that publishing will commit, or returns null for a folder without git. */
async function listUncommittedChanges(workspace: string): Promise<string[] | null> {
  if (!hasGitEntry(workspace)) return null;
  return (await readStateForCommit(workspace, { withoutSubmoduleFiles: true })).changedFiles;
}

/**
 * Returns the names of the files and of all folders that contain them, because git lists a new folder as a single
 * change.
 */
function* namesWithFolders(files: Iterable<string>): PausableWork<ReadonlySet<string>> {
  const own = new Set<string>();
  for (const file of files) {
    yield;
    const name = readablePath(file);
    own.add(name);
    for (let end = name.indexOf('/'); end >= 0; end = name.indexOf('/', end + 1)) {
      own.add(name.slice(0, end + 1));
    }
  }
  return own;
}

/**
 * Moves the user's own files to the beginning of the list, because he may not want to publish them. Removes those that
 * he has already excluded.
 */
async function sortOwnFilesFirst(workspace: string, all: readonly string[], isSent: IsSent) {
  const own = await runWithoutBlocking(namesWithFolders((await findUserFiles(workspace)).keys()));
  const leftOut = await listLeftOutFiles(workspace, isSent);
  const changes = all.filter((path) => !leftOut.has(path));
  return [...changes.filter((path) => own.has(path)), ...changes.filter((path) => !own.has(path))];
}

/**
 * Returns the commits of the user's branch that would be merged into the main branch together with the chat's commits.
 */
async function findTakenAlong(
  workspace: string,
  branch: string,
  trunk: string,
): Promise<PublishOutlook['takesAlong']> {
  const git = (...args: string[]) => runGit(args, workspace);
  const start = await git('merge-base', 'HEAD', `refs/heads/${branch}`).catch(returnOnGitError(''));
  if (!start) return null;
  const known = ['--not', `refs/heads/${trunk}`, `--remotes=*/${trunk}`, '--'];
  const list = ['log', '--no-merges', '--ignore-missing', '--format=%s', '-z', start, ...known];
  const subjects = await runGitListCommand(list, workspace);
  if (subjects.length === 0) return null;
  return { branch, subjects: subjects.slice(0, MAX_NAMES_IN_QUESTION), count: subjects.length };
}

/**
 * Returns the branch into which the folder's commits will be merged, and the user's commits that get merged with them.
 */
async function readMergeOutlook(
  workspace: string,
  baseBranch: string | null,
): Promise<Pick<PublishOutlook, 'mergesInto' | 'takesAlong'>> {
  const nowhere = { mergesInto: null, takesAlong: null };
  if (!hasGitEntry(workspace)) return nowhere;
  const [trunk, branch] = await Promise.all([
    detectDefaultBranch(workspace),
    checkedOutBranch(workspace),
  ]);
  if (!trunk || trunk === branch) return nowhere;
  const userBranch = isChatWorktree(workspace) ? baseBranch : branch;
  const takesAlong =
    userBranch && userBranch !== trunk ? await findTakenAlong(workspace, userBranch, trunk) : null;
  return { mergesInto: trunk, takesAlong };
}

type SentCommits = Pick<UserCommits, 'branch' | 'commits'>;

/**
 * Returns the user's own commits that would be pushed together with the chat's. Fails if he has since removed some of
 * them from his own branch.
 */
async function findSentCommits(workspace: string, isSent: IsSent): Promise<SentCommits> {
  if (!hasGitEntry(workspace)) return { branch: '', commits: [] };
  const found = await findCommitsToAskAbout(workspace, isSent);
  const refusal = explainRemovedCommits(found);
  if (refusal) throw new PublishPreparationError(refusal.code ?? '', refusal.error);
  return found;
}

/**
 * Combines both lists of commits for the question to the user. Commits of the chat that contain the user's own files
 * come first, because he may not know about them.
 */
function combineCommits(
  { branch, commits }: SentCommits,
  merged: PublishOutlook['takesAlong'],
): PublishOutlook['takesAlong'] {
  const subjectsOf = (some: SentCommits['commits']) => some.map(({ subject }) => subject);
  const withFiles = subjectsOf(commits.filter(({ files }) => files));
  const own = subjectsOf(commits.filter(({ files }) => !files));
  // `merged` already includes the commits in `own`: if a commit was never pushed, the host's main branch doesn't have
  // it either.
  const rest = merged && merged.count >= own.length ? merged : null;
  const count = withFiles.length + (rest?.count ?? own.length);
  if (count === 0) return null;
  const subjects = [...withFiles, ...(rest?.subjects ?? own)].slice(0, MAX_NAMES_IN_QUESTION);
  return { branch: rest?.branch ?? branch, subjects, count };
}

/** Returns a preview of publishing, which the user sees before he confirms. Changes nothing. */
export async function lookBeforePublish(
  workspace: string,
  baseBranch: string | null,
  isSent: IsSent,
): Promise<PublishOutlook> {
  const sending = isSent(workspace);
  const [isApp, uncommitted, merge, sent, isSentThere] = await Promise.all([
    assertMakesApp(workspace),
    listUncommittedChanges(workspace),
    readMergeOutlook(workspace, baseBranch),
    findSentCommits(workspace, () => sending),
    sending,
  ]);
  const changes =
    uncommitted && (await sortOwnFilesFirst(workspace, uncommitted, async () => isSentThere));
  const maximum = isSentThere ? MAX_NAMES_IN_QUESTION : MOST_NAMES;
  return {
    isApp,
    changes: changes && { names: changes.slice(0, maximum), count: changes.length },
    isSent: isSentThere,
    ...merge,
    takesAlong: combineCommits(sent, merge.takesAlong),
  };
}
