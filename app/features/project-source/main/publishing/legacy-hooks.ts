import { lstat, realpath, rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  findGitFolder,
  parseWorktrees,
  resolveCommonGitFolder,
  resolvedGitPath,
  runGit,
} from '../../../../../base/node/git';
import { readFileIfPresent } from '../../../../../base/node/private-file';
import type { CheckoutSetting } from './managed-remote';

/** Runs git in the checkout, and returns its output. Throws an error if git fails. */
export type GitRunner = (args: readonly string[]) => Promise<string>;

const OLD_HOOKS = ['pre-commit', 'pre-push'];
const MARK = 'Vostrel Git refused a potentially sensitive path:';

const realPathOf = (path: string) => realpath(path).catch(() => null);

/**
 * Removes the hooks that earlier versions have put into a folder of their own, and the setting that names this folder.
 */
async function removeManagedGitHooks(folder: string, git: GitRunner): Promise<void> {
  for (const name of OLD_HOOKS) {
    const hook = join(folder, name);
    const text = await readFileIfPresent(hook);
    if (text?.includes(MARK)) await rm(hook, { force: true });
  }

  const setting = ['config', '--local'];
  const isInUse = async () => {
    const read = [...setting, '--null', '--default', '', '--get', 'core.hooksPath'];
    const hooksFolder = await git(read);
    return hooksFolder.replace(/\0$/, '') === folder;
  };
  if (!(await isInUse())) return;
  try {
    await git([...setting, '--fixed-value', '--unset-all', 'core.hooksPath', folder]);
  } catch (error) {
    // Ignore the error if another process has already removed the setting.
    if (await isInUse()) throw error;
  }
}

export async function removeLegacyHooks(checkout: string, git: GitRunner): Promise<void> {
  const gitFolder = findGitFolder(checkout);
  const common = gitFolder && (await realPathOf(await resolveCommonGitFolder(gitFolder)));
  if (common) await removeManagedGitHooks(join(common, 'vostrel-hooks'), git);
}

const isRealFolder = async (path: string): Promise<boolean> => {
  const status = await lstat(path).catch(() => null);
  return status?.isDirectory() ?? false;
};

/** Returns the `.git` folder of the project's main worktree. Fails if the repository is stored elsewhere. */
async function findOwnGitFolder(root: string, git: GitRunner): Promise<string> {
  const ownFolder = join(root, '.git');
  if (await isRealFolder(ownFolder)) {
    // If this file exists, the repository's data is in another folder, whose path the file contains.
    const commonFolderFile = await realPathOf(join(ownFolder, 'commondir'));
    if (!commonFolderFile) return ownFolder;
  }

  const [commonFolder, worktreeList] = await Promise.all([
    git(['rev-parse', '--path-format=absolute', '--git-common-dir']),
    git(['worktree', 'list', '--porcelain', '-z']),
  ]);
  const worktrees = await Promise.all(
    parseWorktrees(worktreeList).map(({ path }) => realPathOf(path)),
  );
  const [mainWorktree] = worktrees;
  if (!mainWorktree || !worktrees.includes(root)) {
    throw new Error('Managed Git metadata must belong to the project worktree family.');
  }
  const mainGitFolder = join(mainWorktree, '.git');
  if (!(await isRealFolder(mainGitFolder))) {
    throw new Error('Managed Git metadata must be stored in the primary project worktree.');
  }
  const isInMainWorktree = (await realPathOf(commonFolder)) === (await realPathOf(mainGitFolder));
  if (!isInMainWorktree) {
    throw new Error('Managed Git metadata must be inside the primary project worktree.');
  }
  return commonFolder;
}

/**
 * Removes the hooks of earlier Vostrel versions from a checkout whose repository is hosted on Vostrel Git. Does nothing
 * if the given settings specify no folder for hooks.
 */
export async function removeLegacyManagedHooks(
  folder: string,
  gitPath = resolvedGitPath,
  settings?: readonly CheckoutSetting[],
): Promise<void> {
  // Checks only the repository's own settings, because the application also sets this key in git's environment to turn
  // off hooks.
  const hasHooks = settings?.some(({ isLocal, key }) => isLocal && key === 'core.hookspath');
  if (hasHooks === false) return;
  const root = await realpath(folder);
  const git: GitRunner = (args) => runGit(args, root, { gitPath });
  await removeManagedGitHooks(join(await findOwnGitFolder(root, git), 'vostrel-hooks'), git);
}
