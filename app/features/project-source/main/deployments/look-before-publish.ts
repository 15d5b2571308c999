import { type PausableWork, runWithPauses } from '../../../../../base/common/pausable-work';
import { findProgram } from '../../../../../base/node/find-program';
import {
  GIT_LIST_MAX_OUTPUT_BYTES,
  hasGitEntry,
  isChatWorktree,
  isConfirmedByGit,
  isIgnoredByGit,
  listWithGit,
  returnOnGitError,
  runGit,
} from '../../../../../base/node/git';
import { checkPublishability } from '../../../../../base/node/project/find-app';
import { readProjectCommands } from '../../../../../base/node/project/project-commands';
import { getProjectFiles, type ProjectFiles } from '../../../../../base/node/project/project-files';
import { explainHowToPublish } from '../../../../../base/node/project/publishing-instructions';
import type { PublishOutlook } from '../../contract/publishing';
import { PublishPreparationError } from '../publishing/github-publish-state';
import { readStateForCommit } from '../publishing/publish-state';
import { checkedOutBranch } from '../workspace/branch-names';
import { readablePath } from '../workspace/checkpoints/checkpoint-git';
import { detectDefaultBranch } from '../workspace/default-branch';
import type { OwnCommits } from '../workspace/own-work/own-commits';
import { findOwnFiles } from '../workspace/own-work/own-files';
import {
  findUnaskedCommits,
  type IsSent,
  listLeftOut,
  refuseTakenBack,
} from '../workspace/own-work/settle-own-work';

const MOST_NAMES = 8;

/** What git would take along of a folder. */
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
        // Lock files can be long.
        maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
      }).catch(returnOnGitError(null)),
    names: (path) =>
      listWithGit(['ls-tree', '-z', '--name-only', nameOf(path)], folder).catch(
        returnOnGitError([]),
      ),
    has: (path) => isConfirmedByGit(runGit(['cat-file', '-e', nameOf(path)], folder)),
  };
}

/**
 * Fails with a sentence for the user where neither the work nor what it is merged into makes an app.
 * Answers whether their files say so already; else the build has to tell.
 */
export async function assertMakesApp(workspace: string): Promise<boolean> {
  const work = filesOfWorkspace(workspace);
  let files = work;
  let made = await checkPublishability(files);
  if (made !== 'files' && hasGitEntry(workspace)) {
    const trunk = await detectDefaultBranch(workspace);
    if (trunk && trunk !== (await checkedOutBranch(workspace))) {
      const merged = filesOfBranch(workspace, trunk);
      const brought = await checkPublishability(merged);
      if (!made || brought === 'files') [files, made] = [merged, brought];
    }
  }
  if (!made) throw new PublishPreparationError('NO_APP', await explainHowToPublish(work));
  const { install, build, prepare } = await readProjectCommands(files);
  if ((install ?? build ?? prepare) && !findProgram('npm')) {
    throw new PublishPreparationError(
      'NPM_MISSING',
      'This project is built with npm, which is not installed. Install Node.js, then publish again.',
    );
  }
  return made === 'files';
}

/** The changes that publishing will commit; null for a folder that is not in git yet. */
async function listOpenChanges(workspace: string): Promise<string[] | null> {
  if (!hasGitEntry(workspace)) return null;
  return (await readStateForCommit(workspace, { withoutSubmoduleFiles: true })).changedFiles;
}

/** Also the folders in which the files are: a new one counts as one change. */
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

/** Those that the user himself has begun come first: he may not want them there. */
async function ownFilesFirst(workspace: string, all: readonly string[], isSent: IsSent) {
  const own = await runWithPauses(namesWithFolders((await findOwnFiles(workspace)).keys()));
  const leftOut = await listLeftOut(workspace, isSent);
  const changes = all.filter((path) => !leftOut.has(path));
  return [...changes.filter((path) => own.has(path)), ...changes.filter((path) => !own.has(path))];
}

/** What a branch of the user's brings into the trunk along with the work that began there. */
async function findTakenAlong(
  workspace: string,
  branch: string,
  trunk: string,
): Promise<PublishOutlook['takesAlong']> {
  const git = (...args: string[]) => runGit(args, workspace);
  const begun = await git('merge-base', 'HEAD', `refs/heads/${branch}`).catch(returnOnGitError(''));
  if (!begun) return null;
  const known = ['--not', `refs/heads/${trunk}`, `--remotes=*/${trunk}`, '--'];
  const list = ['log', '--no-merges', '--ignore-missing', '--format=%s', '-z', begun, ...known];
  const subjects = await listWithGit(list, workspace);
  if (subjects.length === 0) return null;
  return { branch, subjects: subjects.slice(0, MOST_NAMES), count: subjects.length };
}

/** Where the work goes from the branch on which it stands. */
async function lookAtMerge(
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
  const own = isChatWorktree(workspace) ? baseBranch : branch;
  const takesAlong = own && own !== trunk ? await findTakenAlong(workspace, own, trunk) : null;
  return { mergesInto: trunk, takesAlong };
}

type Sent = Pick<OwnCommits, 'branch' | 'commits'>;

/** What of the user's own the host gets with the work. Fails for commits that he has taken back. */
async function findSent(workspace: string, isSent: IsSent): Promise<Sent> {
  if (!hasGitEntry(workspace)) return { branch: '', commits: [] };
  const found = await findUnaskedCommits(workspace, isSent);
  const refusal = refuseTakenBack(found);
  if (refusal) throw new PublishPreparationError(refusal.code ?? '', refusal.error);
  return found;
}

/** The chat's own commits with files of the user's come first: he may not know of them. */
function joinTaken(
  { branch, commits }: Sent,
  merged: PublishOutlook['takesAlong'],
): PublishOutlook['takesAlong'] {
  const subjectsOf = (some: Sent['commits']) => some.map(({ subject }) => subject);
  const withFiles = subjectsOf(commits.filter(({ files }) => files));
  const own = subjectsOf(commits.filter(({ files }) => !files));
  // What the host lacks, the trunk there lacks as well.
  const rest = merged && merged.count >= own.length ? merged : null;
  const count = withFiles.length + (rest?.count ?? own.length);
  if (count === 0) return null;
  const subjects = [...withFiles, ...(rest?.subjects ?? own)].slice(0, MOST_NAMES);
  return { branch: rest?.branch ?? branch, subjects, count };
}

/**
 * What the user has to know before he publishes work that began on the base branch. It changes nothing.
 */
export async function lookBeforePublish(
  workspace: string,
  baseBranch: string | null,
  isSent: IsSent,
): Promise<PublishOutlook> {
  const whetherSent = isSent(workspace);
  const [isApp, found, merge, sent, isSentThere] = await Promise.all([
    assertMakesApp(workspace),
    listOpenChanges(workspace),
    lookAtMerge(workspace, baseBranch),
    findSent(workspace, () => whetherSent),
    whetherSent,
  ]);
  const changes = found && (await ownFilesFirst(workspace, found, async () => isSentThere));
  return {
    isApp,
    changes: changes && { names: changes.slice(0, MOST_NAMES), count: changes.length },
    isSent: isSentThere,
    ...merge,
    takesAlong: joinTaken(sent, merge.takesAlong),
  };
}
