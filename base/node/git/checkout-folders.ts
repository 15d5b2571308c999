import { readFile, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';

/** The paths of a checkout and its git folders, with symbolic links resolved. */
interface CheckoutAndGitFolderPaths {
  topLevel: string;
  /** The checkout's own git folder. For a linked worktree, it lies inside the repository's common git folder. */
  own: string;
  common: string;
}

/** Reads the paths with `git rev-parse`. `runGit` runs git in the checkout and returns its output. */
export async function readCheckoutAndGitFolderPaths(
  runGit: (args: readonly string[]) => Promise<string>,
): Promise<CheckoutAndGitFolderPaths> {
  const options = ['--show-toplevel', '--absolute-git-dir', '--git-common-dir'];
  const output = await runGit(['rev-parse', '--path-format=absolute', ...options]);
  const lines = output.replace(/\n$/, '').split('\n');
  const [topLevel = '', own = '', common = ''] = await Promise.all(
    lines.map((path) => realpath(path)),
  );
  return { topLevel, own, common };
}

/**
 * Returns whether a checkout's git folder refers back to the checkout. The checkout's `.git` file alone doesn't prove
 * that they belong together, because it may come from another person. `linked` contains the paths of the repository's
 * linked worktrees.
 */
export async function belongsToCheckout(
  { topLevel, own, common }: CheckoutAndGitFolderPaths,
  linked: readonly string[],
): Promise<boolean> {
  if (own === common) return !linked.includes(topLevel);
  const linkText = await readFile(join(own, 'gitdir'), 'utf8').catch(() => '');
  const entry = await realpath(resolve(own, linkText.replace(/\n$/, ''))).catch(() => null);
  return dirname(own) === join(common, 'worktrees') && entry === join(topLevel, '.git');
}
