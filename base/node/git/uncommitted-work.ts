import { existsSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { returnOnGitError } from './git-failures';
import { runGit, runGitAndSplitOutputAtNul } from './run-git';

const SUBMODULE = ':160000 ';

export const getParentFolders = (path: string): string[] =>
  path.split('/').flatMap((_, depth, parts) => (depth ? parts.slice(0, depth).join('/') : []));

const listChanged = (root: string, range: readonly string[], filter: string): Promise<string[]> => {
  const flags = ['--name-only', '--no-renames', `--diff-filter=${filter}`, '-z'];
  return runGitAndSplitOutputAtNul(['diff-tree', '-r', ...flags, ...range, '--'], root);
};

/** Lists the submodules that exist in the first commit, but not in the second one. */
export async function listRemovedSubmodules(
  root: string,
  ...range: [from: string, to: string]
): Promise<string[]> {
  const flags = ['--raw', '--no-renames', '--no-abbrev', '--diff-filter=DT', '-z'];
  const fields = await runGitAndSplitOutputAtNul(
    ['diff-tree', '-r', ...flags, ...range, '--'],
    root,
  );
  return fields.filter((_, index) => fields[index - 1]?.startsWith(SUBMODULE));
}

/**
 * Returns whether a submodule can be deleted without losing uncommitted changes. Its commits are safe, because git
 * stores them outside of the submodule's folder.
 */
export async function canDeleteSubmoduleWithoutLosingWork(
  checkoutRoot: string,
  submodulePath: string,
): Promise<boolean> {
  const folder = join(checkoutRoot, submodulePath);
  const link = await lstat(join(folder, '.git')).catch(() => null);
  // Keeps the submodule if its `.git` is a folder, because deleting it would lose commits. Also keeps it if it contains
  // further submodules, which aren't checked.
  if (!link?.isFile() || existsSync(join(folder, '.gitmodules'))) return false;
  const expectedCommit = await runGit(['rev-parse', `HEAD:${submodulePath}`], checkoutRoot);
  if ((await runGit(['rev-parse', 'HEAD'], folder)) !== expectedCommit) return false;
  // Also checks for files that are marked as "assume unchanged" or "skip worktree", because `git status` doesn't show
  // their changes.
  const files = await runGitAndSplitOutputAtNul(['ls-files', '-v', '-z'], folder);
  if (!files.every((file) => file.startsWith('H '))) return false;
  return (await runGit(['status', '--porcelain', '--ignored'], folder)) === '';
}

/**
 * Finds a submodule whose files git would delete when switching the checkout to another commit. Git does so if the new
 * commit has a file where the submodule or one of its parent folders is.
 */
export async function findSubmoduleThatWouldLoseWork(
  checkoutRoot: string,
  fromCommit: string,
  toCommit: string,
): Promise<string | undefined> {
  const removedSubmodules = await listRemovedSubmodules(checkoutRoot, fromCommit, toCommit);
  if (removedSubmodules.length === 0) return undefined;
  // Lists added files (A), and paths whose type has changed (T), for example from a submodule to a file.
  const newFiles = new Set(await listChanged(checkoutRoot, [fromCommit, toCommit], 'AT'));
  for (const name of removedSubmodules) {
    if (![name, ...getParentFolders(name)].some((path) => newFiles.has(path))) continue;
    // The folder is empty if the submodule isn't checked out, so there is no work in it.
    if ((await readdir(join(checkoutRoot, name)).catch(() => [])).length === 0) continue;
    if (!(await canDeleteSubmoduleWithoutLosingWork(checkoutRoot, name).catch(() => false)))
      return name;
  }
  return undefined;
}

/**
 * Finds a new staged file, such as `docs/a.txt`, that would be lost because the new commit contains a file named
 * `docs`.
 */
async function findEndangeredStagedFile(root: string, added: ReadonlySet<string>) {
  const flags = ['--name-only', '--no-renames', '--diff-filter=A', '-z', 'HEAD'];
  const staged = await runGitAndSplitOutputAtNul(['diff-index', '--cached', ...flags, '--'], root);
  return staged.find((name) => getParentFolders(name).some((folder) => added.has(folder)));
}

/**
 * Finds an ignored file that a merge would overwrite. When both branches have new commits, git has no option to protect
 * such files.
 */
async function findEndangeredIgnoredFile(root: string, added: ReadonlySet<string>) {
  if (added.size === 0) return undefined;
  const gitArguments = ['check-ignore', '-z', '--stdin'];
  const ignoredFiles = await runGitAndSplitOutputAtNul(gitArguments, root, {
    input: [...added].join('\0'),
  }).catch(returnOnGitError([]));
  for (const name of ignoredFiles) {
    // Also checks the parent folders, because git would delete an ignored file called `docs` to create `docs/a.txt`.
    for (const path of [name, ...getParentFolders(name)]) {
      const status = await lstat(join(root, path)).catch(() => null);
      if (status && (path === name || !status.isDirectory())) return path;
    }
  }
  return undefined;
}

/**
 * Throws an error if git would silently delete uncommitted work while it merges a commit into a checkout, or switches
 * to that commit.
 */
export async function assertNoUncommittedWorkWouldBeLost(
  root: string,
  commit: string,
  { isSwitch = false } = {},
): Promise<void> {
  const read = (...args: string[]) => runGit(args, root).catch(returnOnGitError(''));
  const head = await read('rev-parse', '--verify', '--quiet', 'HEAD^{commit}');
  if (!head) return;
  let baseCommit = isSwitch ? head : await read('merge-base', head, commit);
  // Uses the empty tree as the base if the branches have no common commit.
  if (!baseCommit)
    baseCommit = await runGit(['hash-object', '-t', 'tree', '--stdin'], root, { input: '' });

  const added = new Set(await listChanged(root, [baseCommit, commit], 'A'));
  let endangeredPath = await findSubmoduleThatWouldLoseWork(root, baseCommit, commit);
  endangeredPath ??= await findEndangeredStagedFile(root, added);
  // Ignored files need a separate check only if both branches have new commits. Otherwise, the merge is a fast-forward,
  // in which `--no-overwrite-ignore` makes git protect them.
  const bothHaveNewCommits = baseCommit !== head;
  if (bothHaveNewCommits) endangeredPath ??= await findEndangeredIgnoredFile(root, added);
  if (!endangeredPath) return;
  const message = `Uncommitted work in ${endangeredPath} would be lost. Move it to another folder, then try again.`;
  throw Object.assign(new Error(message), { code: 'OPEN_WORK_IN_THE_WAY' });
}
