import { realpath } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { HostActionErrorCode } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { isPathInsideRoot } from '../../../../../../base/node/file-identity';
import {
  belongsToCheckout,
  getWorktreesFolder,
  isChatWorktree,
  type ListedWorktree,
  readCheckoutAndGitFolderPaths,
  returnOnGitError,
} from '../../../../../../base/node/git';
import { HostOperationError } from '../../host-actions/host-operation';
import { run } from '../run-command';
import { listWorktrees } from './branches';

/** One of a repository's checkouts: its main checkout or a linked worktree. */
export interface Checkout {
  mode: 'local' | 'worktree';
  /** The folder of the checkout from which the worktree was created. */
  repoRoot: string;
  path: string;
  /** The branch, or "HEAD" if none is checked out. */
  branch: string;
}

const otherRepository = () => new Error('The checkout belongs to a different project repository.');

/** Lists the repository's checkouts with their real paths. Leaves out those whose folders no longer exist. */
async function listCheckouts(folder: string): Promise<ListedWorktree[]> {
  const listed = await listWorktrees(folder);
  const checkouts = await Promise.all(
    listed.map(async (checkout) => {
      const path = await realpath(checkout.path).catch(() => null);
      return path ? { ...checkout, path } : null;
    }),
  );
  return checkouts.filter((checkout) => checkout !== null);
}

/** Returns the real paths of a checkout and its git folders. */
export const findCheckoutRootAndGitFolders = (folder: string) =>
  readCheckoutAndGitFolderPaths((args) => run('git', args, folder));

/**
 * Returns the checkout from which a worktree was created. Never returns a bare repository, because most git commands
 * fail there.
 */
function findOwnerCheckout(path: string, checkouts: readonly ListedWorktree[]): string {
  const owner = checkouts.find((checkout) => getWorktreesFolder(checkout.path) === dirname(path));
  if (owner) return owner.path;
  const [mainCheckout] = checkouts;
  return mainCheckout && !mainCheckout.isBare ? mainCheckout.path : path;
}

async function resolveCheckoutFolder(path: string, relativeTo: string): Promise<string> {
  try {
    return await realpath(resolve(relativeTo, path));
  } catch {
    if (!isChatWorktree(path)) throw otherRepository();
    throw new HostOperationError(
      HostActionErrorCode.INVALID_PATH,
      `Directory does not exist: ${path}`,
    );
  }
}

/**
 * Returns the checkout to which a path belongs. Throws unless it is a checkout of the same repository as
 * `repositoryFolder`. A relative path is resolved from `relativeTo`.
 */
export async function findCheckout(
  repositoryFolder: string,
  path: string,
  relativeTo = repositoryFolder,
): Promise<Checkout> {
  const folder = await realpath(repositoryFolder);
  const target = await resolveCheckoutFolder(path, relativeTo);
  const [checkouts, foldersOfRepository] = await Promise.all([
    listCheckouts(folder),
    findCheckoutRootAndGitFolders(folder),
  ]);
  const foldersOfTarget =
    folder === target
      ? foldersOfRepository
      : await findCheckoutRootAndGitFolders(target).catch(returnOnGitError(null));
  // Being inside a checkout isn't enough: the path may belong to another repository, such as a submodule.
  const isInside = checkouts.some((checkout) => isPathInsideRoot(checkout.path, target));
  if (!isInside || foldersOfTarget?.common !== foldersOfRepository.common) throw otherRepository();

  const checkout = checkouts.find((listed) => listed.path === foldersOfTarget.topLevel);
  if (!checkout) throw new Error('The path is not a worktree registered by Git.');
  const [mainCheckout, ...linkedWorktrees] = checkouts;
  const linkedPaths = linkedWorktrees.map((listed) => listed.path);
  // The `.git` file of a folder may name the git folder of another checkout.
  if (!(await belongsToCheckout(foldersOfTarget, linkedPaths))) {
    throw new Error('Git directory does not belong to this checkout.');
  }
  return {
    mode: checkout === mainCheckout ? 'local' : 'worktree',
    repoRoot: findOwnerCheckout(checkout.path, checkouts),
    path: checkout.path,
    branch: checkout.branch ?? 'HEAD',
  };
}
