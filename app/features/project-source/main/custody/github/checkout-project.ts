import { canonicalFolder, canonicalPathIdentity } from '../../../../../../base/node/canonical-path';
import { returnOnGitError, runGit } from '../../../../../../base/node/git';
import { listWorktrees } from '../../workspace/worktrees/branches';

/** A project as the cloud service lists it. `path` is its folder on this computer. */
export interface CloudProject {
  id: string;
  path: string | null;
  repository_full_name?: string | null;
}

interface Checkout {
  /** The path of the checkout's top folder, with all symbolic links resolved. */
  root: string;
  /** The git folder that all worktrees of a repository share. Empty outside of a repository. */
  commonFolder: string;
}

const keyOf = (path: string) => canonicalPathIdentity(path).key;

const answerOf = (folder: string, ...args: string[]) =>
  runGit(args, folder).catch(returnOnGitError(''));

export async function describeCheckout(folder: string): Promise<Checkout> {
  const [root, commonFolder] = await Promise.all([
    answerOf(folder, 'rev-parse', '--show-toplevel'),
    answerOf(folder, 'rev-parse', '--path-format=absolute', '--git-common-dir'),
  ]);
  return { root: canonicalFolder(root || folder), commonFolder };
}

/** Finds the project to which a checkout belongs, even if it is a worktree of the project folder. */
export async function findProjectOfCheckout(
  { root, commonFolder }: Checkout,
  projects: readonly CloudProject[],
): Promise<CloudProject | null> {
  // Resolves each path only once, because this accesses the disk.
  const places = projects.map(({ path }) => (typeof path === 'string' ? keyOf(path) : null));
  const findIn = (...folders: string[]) => {
    const keys = folders.map(keyOf);
    return projects.find((_, index) => keys.includes(places[index] ?? '')) ?? null;
  };
  const own = findIn(root);
  if (own || !commonFolder) return own;
  return findIn(...(await listWorktrees(root)).map(({ path }) => path));
}
