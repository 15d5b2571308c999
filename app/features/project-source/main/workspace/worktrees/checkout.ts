import { realpath } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { HostActionErrorCode } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { isPathInsideRoot } from '../../../../../../base/node/file-identity';
import {
  belongsToCheckout,
  getWorktreesFolder,
  isChatWorktree,
  type ListedWorktree,
  readCheckoutFolders,
  returnOnGitError,
} from '../../../../../../base/node/git';
import { HostOperationError } from '../../host-actions/host-operation';
import { run } from '../run';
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
  const found = await Promise.all(
    (await listWorktrees(folder)).map(async (listed) => {
      const path = await realpath(listed.path).catch(() => null);
      return path ? [{ ...listed, path }] : [];
    }),
  );
  return found.flat();
}

/** Returns the real paths of a checkout and its git folders. */
export const readFolders = (folder: string) =>
  readCheckoutFolders((args) => run('git', args, folder));

/**
 * Returns the checkout from which a worktree was created. Never returns a bare repository, because most git commands
 * fail there.
 */
function findOwnerCheckout(path: string, checkouts: readonly ListedWorktree[]): string {
  const beside = checkouts.find((listed) => getWorktreesFolder(listed.path) === dirname(path));
  const [primary] = checkouts;
  return beside?.path ?? (primary && !primary.isBare ? primary.path : path);
}

/**
 * Returns the checkout to which a path belongs. Throws unless it is a checkout of the same repository as
 * `repositoryFolder`.
 */
export async function findCheckout(
  repositoryFolder: string,
  path: string,
  relativeTo = repositoryFolder,
): Promise<Checkout> {
  const [folder, target] = await Promise.all([
    realpath(repositoryFolder),
    realpath(resolve(relativeTo, path)).catch(() => {
      if (!isChatWorktree(path)) throw otherRepository();
      throw new HostOperationError(
        HostActionErrorCode.INVALID_PATH,
        `Directory does not exist: ${path}`,
      );
    }),
  ]);
  const [checkouts, ofFolder, ofTarget] = await Promise.all([
    listCheckouts(folder),
    readFolders(folder),
    folder === target ? null : readFolders(target).catch(returnOnGitError(null)),
  ]);
  const found = folder === target ? ofFolder : ofTarget;
  const [primary, ...linked] = checkouts;
  const isInside = checkouts.some((checkout) => isPathInsideRoot(checkout.path, target));
  if (!primary || !found || !isInside || found.common !== ofFolder.common) throw otherRepository();
  const checkout = checkouts.find((listed) => listed.path === found.topLevel);
  if (!checkout) throw new Error('The path is not a worktree registered by Git.');
  if (
    !(await belongsToCheckout(
      found,
      linked.map((listed) => listed.path),
    ))
  ) {
    throw new Error('Git directory does not belong to this checkout.');
  }
  return {
    mode: checkout === primary ? 'local' : 'worktree',
    repoRoot: findOwnerCheckout(checkout.path, checkouts),
    path: checkout.path,
    branch: checkout.branch ?? 'HEAD',
  };
}
