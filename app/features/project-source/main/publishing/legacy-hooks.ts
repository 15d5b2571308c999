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

/** Runs git in the checkout, and returns its output. Fails if git does. */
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
    return (await git(read)).replace(/\0$/, '') === folder;
  };
  if (!(await isInUse())) return;
  try {
    await git([...setting, '--fixed-value', '--unset-all', 'core.hooksPath', folder]);
  } catch (error) {
    // Ignores the error if another process has already removed the setting.
    if (await isInUse()) throw error;
  }
}

export async function removeLegacyHooks(checkout: string, git: GitRunner): Promise<void> {
  const gitFolder = findGitFolder(checkout);
  // Without a repository, this does nothing: the next git command reports the problem.
  const common = gitFolder && (await realPathOf(await resolveCommonGitFolder(gitFolder)));
  if (common) await removeManagedGitHooks(join(common, 'vostrel-hooks'), git);
}

/** Returns the `.git` folder of the project's main worktree. Fails if the repository is stored elsewhere. */
async function findOwnGitFolder(root: string, git: GitRunner): Promise<string> {
  const own = join(root, '.git');
  const hasOwn = (await lstat(own).catch(() => null))?.isDirectory();
  if (hasOwn && !(await realPathOf(join(own, 'commondir')))) return own;

  const [common, listing] = await Promise.all([
    git(['rev-parse', '--path-format=absolute', '--git-common-dir']),
    git(['worktree', 'list', '--porcelain', '-z']),
  ]);
  const listed = parseWorktrees(listing).map(({ path }) => realPathOf(path));
  const [primary, ...others] = await Promise.all(listed);
  if (!primary || ![primary, ...others].includes(root)) {
    throw new Error('Managed Git metadata must belong to the project worktree family.');
  }
  const primaryFolder = join(primary, '.git');
  if (!(await lstat(primaryFolder).catch(() => null))?.isDirectory()) {
    throw new Error('Managed Git metadata must be stored in the primary project worktree.');
  }
  if ((await realPathOf(common)) !== (await realPathOf(primaryFolder))) {
    throw new Error('Managed Git metadata must be inside the primary project worktree.');
  }
  return common;
}

/**
 * Removes the old hooks from a checkout of Vostrel Git. Does nothing if the given settings name no folder for hooks.
 */
export async function removeLegacyManagedHooks(
  folder: string,
  gitPath = resolvedGitPath,
  settings?: readonly CheckoutSetting[],
): Promise<void> {
  // Ignores settings that aren't stored in the repository: the application itself uses the same setting to turn hooks
  // off.
  const hasHooks = settings?.some(({ isLocal, key }) => isLocal && key === 'core.hookspath');
  if (hasHooks === false) return;
  const root = await realpath(folder);
  const git: GitRunner = (args) => runGit(args, root, { gitPath });
  await removeManagedGitHooks(join(await findOwnGitFolder(root, git), 'vostrel-hooks'), git);
}
