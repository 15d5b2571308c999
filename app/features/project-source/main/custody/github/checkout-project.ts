import {
  canonicalPathIdentity,
  getCanonicalFolder,
} from '../../../../../../base/node/canonical-path';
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

const readOrNothing = (folder: string, ...args: string[]) =>
  runGit(args, folder).catch(returnOnGitError(''));

export async function readCheckout(folder: string): Promise<Checkout> {
  const [root, commonFolder] = await Promise.all([
    readOrNothing(folder, 'rev-parse', '--show-toplevel'),
    readOrNothing(folder, 'rev-parse', '--path-format=absolute', '--git-common-dir'),
  ]);
  return { root: getCanonicalFolder(root || folder), commonFolder };
}

/** Finds the project to which a checkout belongs, even if it is a worktree of the project folder. */
export async function findProjectOfCheckout(
  { root, commonFolder }: Checkout,
  projects: readonly CloudProject[],
): Promise<CloudProject | null> {
  // Resolves each path only once, because this accesses the disk.
  const projectKeys = projects.map(({ path }) => (typeof path === 'string' ? keyOf(path) : null));
  const findProjectIn = (folders: readonly string[]): CloudProject | null => {
    const folderKeys = folders.map(keyOf);
    const index = projectKeys.findIndex((key) => key !== null && folderKeys.includes(key));
    return projects[index] ?? null;
  };
  const project = findProjectIn([root]);
  if (project || !commonFolder) return project;
  const worktrees = await listWorktrees(root);
  return findProjectIn(worktrees.map(({ path }) => path));
}
