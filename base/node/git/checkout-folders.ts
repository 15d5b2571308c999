import { readFile, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';

/** Where a checkout and its git data lie, without links. */
interface CheckoutFolders {
  topLevel: string;
  /** The checkout's own git folder; a linked worktree has one inside the common one. */
  own: string;
  common: string;
}

/** `ask` runs git in the checkout and answers what it printed. */
export async function readCheckoutFolders(
  ask: (args: readonly string[]) => Promise<string>,
): Promise<CheckoutFolders> {
  const questions = ['--show-toplevel', '--absolute-git-dir', '--git-common-dir'];
  const answer = await ask(['rev-parse', '--path-format=absolute', ...questions]);
  const lines = answer.replace(/\n$/, '').split('\n');
  const [topLevel = '', own = '', common = ''] = await Promise.all(
    lines.map((path) => realpath(path)),
  );
  return { topLevel, own, common };
}

/**
 * Whatever `.git` says, anybody may have written: a checkout's git folder has to know the checkout,
 * too. `linked` are the repository's linked worktrees.
 */
export async function belongsToCheckout(
  { topLevel, own, common }: CheckoutFolders,
  linked: readonly string[],
): Promise<boolean> {
  if (own === common) return !linked.includes(topLevel);
  const back = await readFile(join(own, 'gitdir'), 'utf8').catch(() => '');
  const entry = await realpath(resolve(own, back.replace(/\n$/, ''))).catch(() => null);
  return dirname(own) === join(common, 'worktrees') && entry === join(topLevel, '.git');
}
