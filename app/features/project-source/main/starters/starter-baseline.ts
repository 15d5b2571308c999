import { copyFile, mkdir, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { SharedFlights } from '../../../../../base/common/single-flight';
import { readFileStatus } from '../../../../../base/node/file-status';
import { hasGitEntry, returnOnGitError, runGit } from '../../../../../base/node/git';
import { writePrivateFileAtomically } from '../../../../../base/node/private-file';
import { commitWorkspaceChanges, type GitIdentity } from '../publishing/commit';
import { runStarterGit, type StarterGitError, starterGitEnvironment } from './starter-git';

/** Says which commit of the project is the one that Vostrel made. */
export const BASELINE_KEY = 'vostrel.starterBaseline';
const FIRST_BRANCH = 'main';
const FIRST_MESSAGE = 'Initialize project starter';
export const NOBODY: GitIdentity = { name: 'Vostrel', email: 'projects@vostrel.invalid' };

const filesOf = (folder: string) => ({
  gitFolder: join(folder, '.git'),
  index: join(folder, '.git', 'index'),
  /** There as long as the first commit is owed; it holds the id of the tree that becomes one. */
  pending: join(folder, '.git', 'vostrel-starter-pending'),
  /** What the first commit holds, whatever happens to the files meanwhile. */
  frozenIndex: join(folder, '.git', 'vostrel-starter-index'),
});

const initialize = (folder: string) =>
  runStarterGit(['init', '--quiet', '-b', FIRST_BRANCH, '--template='], folder);

/** Makes the folder a repository whose first commit, all that lies here now, is still owed. */
export async function prepareStarterBaseline(folder: string): Promise<void> {
  if (hasGitEntry(folder)) throw new Error('Starter baseline requires a new repository.');
  const { gitFolder, index, pending, frozenIndex } = filesOf(folder);
  await mkdir(gitFolder);
  await writeFile(pending, '', { flag: 'wx' });
  await initialize(folder);
  await runStarterGit(['read-tree', '--empty'], folder);
  await runStarterGit(['add', '-A'], folder);
  await copyFile(index, frozenIndex);
  // Git knows the empty tree without having it, and then misses it when it checks the repository.
  if ((await readdir(folder)).length === 1) {
    await runStarterGit(['hash-object', '-t', 'tree', '-w', '--stdin'], folder);
  }
  await writePrivateFileAtomically(pending, await runStarterGit(['write-tree'], folder));
}

const exists = async (path: string) => (await readFileStatus(path)) !== null;

/** Whether the first commit is still to be made; the folder's git lock is needed only then. */
export const owesStarterBaseline = (folder: string): Promise<boolean> =>
  exists(filesOf(folder).pending);

/** Lets git complete the repository where the process ended while it was being made. */
export async function resumeStarterRepository(folder: string): Promise<void> {
  if (await exists(filesOf(folder).pending)) await initialize(folder);
}

async function commitBaseline(folder: string): Promise<string> {
  const { pending, frozenIndex } = filesOf(folder);
  const isFrozen = await exists(frozenIndex);
  const env = starterGitEnvironment();
  const result = await commitWorkspaceChanges(folder, FIRST_MESSAGE, {
    env: {
      ...env,
      // Whoever names only an author commits as well.
      GIT_COMMITTER_NAME: env.GIT_COMMITTER_NAME ?? env.GIT_AUTHOR_NAME,
      GIT_COMMITTER_EMAIL: env.GIT_COMMITTER_EMAIL ?? env.GIT_AUTHOR_EMAIL,
      ...(isFrozen && { GIT_INDEX_FILE: frozenIndex }),
    },
    stagedOnly: isFrozen,
    allowEmpty: true,
    beforeCommit: (tree) => writePrivateFileAtomically(pending, tree),
    resolveIdentity: async () => NOBODY,
  });
  if (result.success && result.commit) return result.commit;
  throw new Error((!result.success && result.error) || 'Could not commit the project starter.');
}

/** Whether this commit is the owed one, which was made but not noted before the process ended. */
async function isOwnCommit(folder: string, head: string): Promise<boolean> {
  const [promised, withParents, tree] = await Promise.all([
    readFile(filesOf(folder).pending, 'utf8'),
    runStarterGit(['rev-list', '--parents', '-n', '1', head], folder),
    runStarterGit(['rev-parse', `${head}^{tree}`], folder),
  ]);
  return promised.trim() === tree && withParents === head;
}

async function finishStarterBaseline(folder: string): Promise<string | null> {
  const { pending, frozenIndex } = filesOf(folder);
  if (!(await exists(pending))) return null;

  await initialize(folder);
  const read = (...args: string[]) =>
    runStarterGit(args, folder).catch(({ cause }: StarterGitError) => returnOnGitError('')(cause));
  // One after the other: each start of a program holds the main process up.
  const head = await read('rev-parse', '--verify', 'HEAD');
  const noted = await read('config', '--get', BASELINE_KEY);
  const settle = async () => {
    await rm(frozenIndex, { force: true });
    await rm(pending, { force: true });
  };
  // The user has made the first commit, in whatever way: none is owed any more.
  if (head && head !== noted && !(await isOwnCommit(folder, head))) {
    await settle();
    return null;
  }
  const baseline = head || (await commitBaseline(folder));
  if (baseline !== noted) await runStarterGit(['config', BASELINE_KEY, baseline], folder);
  await settle();
  return baseline;
}

const baselines = new SharedFlights<string | null>();

/**
 * Makes the first commit of a new project where it is still owed, from whatever point an earlier
 * run has reached; null for every other folder. The caller holds the project's git lock.
 */
export async function ensureStarterBaseline(folder: string): Promise<string | null> {
  const path = await realpath(folder);
  return baselines.run(path, () => finishStarterBaseline(path));
}

/** The first commit that Vostrel has made of a starter: nothing in it is the user's own. Empty for none. */
export async function findStarterCommit(folder: string): Promise<string> {
  const ask = (...args: string[]) => runGit(args, folder).catch(returnOnGitError(''));
  const noted = await ask('config', '--get', BASELINE_KEY);
  if (!noted) return '';
  // So is that of a folder whose files the user had there already.
  return (await ask('log', '-1', '--format=%s', noted, '--')) === FIRST_MESSAGE ? noted : '';
}
