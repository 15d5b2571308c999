import { copyFile, mkdir, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { SharedFlights } from '../../../../../base/common/single-flight';
import { readFileStatus } from '../../../../../base/node/file-status';
import { hasGitEntry, returnOnGitError, runGit } from '../../../../../base/node/git';
import { writePrivateFileAtomically } from '../../../../../base/node/private-file';
import { commitWorkspaceChanges, type GitIdentity } from '../publishing/commit';
import {
  runGitForStarterProject,
  type StarterGitError,
  starterGitEnvironment,
} from './starter-git';

/** The git setting that contains the ID of the repository's first commit, if Vostrel created that commit. */
export const BASELINE_KEY = 'vostrel.starterBaseline';
const FIRST_BRANCH = 'main';
const FIRST_MESSAGE = 'Initialize project starter';
export const VOSTREL_IDENTITY: GitIdentity = { name: 'Vostrel', email: 'projects@vostrel.invalid' };

const filesOf = (folder: string) => ({
  gitFolder: join(folder, '.git'),
  index: join(folder, '.git', 'index'),
  /** This file exists until the first commit is made. */
  pending: join(folder, '.git', 'vostrel-starter-pending'),
  /** A copy of the index for the first commit, so that later changes to the files don't affect this commit. */
  frozenIndex: join(folder, '.git', 'vostrel-starter-index'),
});

const initialize = (folder: string) =>
  runGitForStarterProject(['init', '--quiet', '-b', FIRST_BRANCH, '--template='], folder);

/** Creates a repository and stages the current files for its first commit, which is made later. */
export async function prepareStarterBaseline(folder: string): Promise<void> {
  if (hasGitEntry(folder)) throw new Error('Starter baseline requires a new repository.');
  const { gitFolder, index, pending, frozenIndex } = filesOf(folder);
  await mkdir(gitFolder);
  // Creates this file first, so that an interrupted preparation can be continued.
  await writeFile(pending, '', { flag: 'wx' });
  await initialize(folder);
  await runGitForStarterProject(['read-tree', '--empty'], folder);
  await runGitForStarterProject(['add', '-A'], folder);
  // The first commit uses this copy of the index, so that the commit doesn't contain changes that are staged later.
  await copyFile(index, frozenIndex);
  // If the folder contains only `.git`, writes the empty tree object, because git would otherwise report that object as
  // missing.
  if ((await readdir(folder)).length === 1) {
    await runGitForStarterProject(['hash-object', '-t', 'tree', '-w', '--stdin'], folder);
  }
  // Stores the tree's ID. By comparing it with the tree of the first commit, Vostrel can later recognize whether it
  // made that commit itself.
  await writePrivateFileAtomically(pending, await runGitForStarterProject(['write-tree'], folder));
}

const exists = async (path: string) => (await readFileStatus(path)) !== null;

/** Returns whether the first commit still has to be made. The caller needs the folder's git lock only in this case. */
export const isFirstCommitPending = (projectFolder: string): Promise<boolean> =>
  exists(filesOf(projectFolder).pending);

/** Completes a repository if the process ended while it was being created. */
export async function finishInterruptedRepositoryCreation(folder: string): Promise<void> {
  if (await exists(filesOf(folder).pending)) await initialize(folder);
}

/**
 * Makes the first commit of a new project. Uses the index that was saved when the project was created, so that the
 * commit doesn't contain later changes. Without a saved index, commits the current files.
 */
async function commitBaseline(folder: string): Promise<string> {
  const { pending, frozenIndex } = filesOf(folder);
  const hasSavedIndex = await exists(frozenIndex);
  const env = starterGitEnvironment();
  const result = await commitWorkspaceChanges(folder, FIRST_MESSAGE, {
    env: {
      ...env,
      // If the environment only names an author, the author is also the committer.
      GIT_COMMITTER_NAME: env.GIT_COMMITTER_NAME ?? env.GIT_AUTHOR_NAME,
      GIT_COMMITTER_EMAIL: env.GIT_COMMITTER_EMAIL ?? env.GIT_AUTHOR_EMAIL,
      ...(hasSavedIndex && { GIT_INDEX_FILE: frozenIndex }),
    },
    stagedOnly: hasSavedIndex,
    allowEmpty: true,
    // Saves the tree's ID before committing, to recognize our own commit if the process dies right after it.
    beforeCommit: (tree) => writePrivateFileAtomically(pending, tree),
    resolveIdentity: async () => VOSTREL_IDENTITY,
  });
  if (result.success && result.commit) return result.commit;
  throw new Error((!result.success && result.error) || 'Could not commit the project starter.');
}

/**
 * Recognizes the project's first commit if Vostrel has created it, but was closed before it could record the commit.
 */
async function isBaselineCommit(folder: string, head: string): Promise<boolean> {
  const [expectedTree, withParents, tree] = await Promise.all([
    readFile(filesOf(folder).pending, 'utf8'),
    runGitForStarterProject(['rev-list', '--parents', '-n', '1', head], folder),
    runGitForStarterProject(['rev-parse', `${head}^{tree}`], folder),
  ]);
  return expectedTree.trim() === tree && withParents === head;
}

/** Makes the first commit if it is missing, and records it in the git settings. Can continue after an interruption. */
async function finishStarterBaseline(folder: string): Promise<string | null> {
  const { pending, frozenIndex } = filesOf(folder);
  if (!(await exists(pending))) return null;

  await initialize(folder);
  const readOrNothing = (...args: string[]) =>
    runGitForStarterProject(args, folder).catch(({ cause }: StarterGitError) =>
      returnOnGitError('')(cause),
    );
  // Runs the commands one after another, because each start of a program blocks the main process for a moment.
  const head = await readOrNothing('rev-parse', '--verify', 'HEAD');
  const recordedCommit = await readOrNothing('config', '--get', BASELINE_KEY);

  const isMissing = !head;
  const isRecorded = head === recordedCommit;
  const isMadeByVostrel = !isMissing && (isRecorded || (await isBaselineCommit(folder, head)));
  // The first commit, if Vostrel made it. Null if the user did.
  let baseline: string | null = null;
  if (isMissing) baseline = await commitBaseline(folder);
  else if (isMadeByVostrel) baseline = head;

  if (baseline && baseline !== recordedCommit) {
    await runGitForStarterProject(['config', BASELINE_KEY, baseline], folder);
  }
  await rm(frozenIndex, { force: true });
  // Must be the last step, because an interrupted setup is continued only while this file exists.
  await rm(pending, { force: true });
  return baseline;
}

const baselines = new SharedFlights<string | null>();

/**
 * Makes the first commit of a new project if it is missing, for example after an interruption. Returns null if the
 * project wasn't created by Vostrel. The caller must hold the project's git lock.
 */
export async function ensureStarterBaseline(folder: string): Promise<string | null> {
  const path = await realpath(folder);
  return baselines.run(path, () => finishStarterBaseline(path));
}

/** Returns the project's first commit if it contains only the files of a starter, and an empty string otherwise. */
export async function findFirstCommitWithStarterFiles(folder: string): Promise<string> {
  const readOrNothing = (...args: string[]) => runGit(args, folder).catch(returnOnGitError(''));
  const recordedCommit = await readOrNothing('config', '--get', BASELINE_KEY);
  if (!recordedCommit) return '';
  const message = await readOrNothing('log', '-1', '--format=%s', recordedCommit, '--');
  return message === FIRST_MESSAGE ? recordedCommit : '';
}
