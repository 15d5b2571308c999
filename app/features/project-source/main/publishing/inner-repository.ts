import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { mapWithConcurrency } from '../../../../../base/common/map-with-concurrency';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import { isSameFolder } from '../../../../../base/node/canonical-path';
import {
  addLocalIgnoreRules,
  createIgnoreRule,
  findGitFolder,
  type GitRunOptions,
  hasGitEntry,
  parseGitSettings,
  resolveCommonGitFolder,
  returnOnGitError,
  runGit,
  runGitListCommand,
} from '../../../../../base/node/git';
import { isFolder } from '../../../../../base/node/is-folder';
import { readFileIfPresent } from '../../../../../base/node/private-file';

const FOLDERS_AT_ONCE = 16;

/** Lists the paths of a checkout's submodules, as named in `.gitmodules`. */
export async function listSubmodules(root: string, run: GitRunOptions = {}): Promise<string[]> {
  if (!existsSync(join(root, '.gitmodules'))) return [];
  const ask = [
    'config',
    '--null',
    '--file',
    '.gitmodules',
    '--get-regexp',
    '^submodule\\..*\\.path$',
  ];
  const listing = await runGit(ask, root, { ...run, preserveOutput: true }).catch(
    returnOnGitError(''),
  );
  return parseGitSettings(listing).map(({ value }) => value);
}

/**
 * Returns whether a path is inside a submodule. Other nested repositories don't count, even if they were committed,
 * because nobody can fetch them.
 */
export const isInSubmodule = async (root: string, path: string): Promise<boolean> =>
  (await listSubmodules(root)).some((known) => `${path}/`.startsWith(`${known}/`));

/** Lists paths that are newly staged as links to another repository's commit, and not as files. */
async function listNewGitlinks(root: string, run: GitRunOptions): Promise<string[]> {
  const list = ['diff', '--cached', '--raw', '--no-renames', '--diff-filter=AT', '-z'];
  const records = await runGitListCommand(list, root, run);
  return records.filter((_, index) => index % 2 === 1 && / 160000 /.test(records[index - 1] ?? ''));
}

export const refusalOfInnerRepository = (path: string): string =>
  `“${path}” is a Git repository of its own, and its files would be missing from the commit. Move ${path}/.git elsewhere to keep them in this project, add it as a submodule, or name it in .gitignore. Then try again.`;

/** Returns whether a folder is another worktree of the same repository. */
async function isOwnWorktree(root: string, path: string): Promise<boolean> {
  if (!hasGitEntry(join(root, path))) return false;
  const common = [root, join(root, path)].map(async (folder) =>
    resolveCommonGitFolder(findGitFolder(folder) ?? folder),
  );
  const [own, inner] = await Promise.all(common);
  return isSameFolder(own, inner);
}

/** The number of folder levels that are searched for nested repositories. */
const MAX_DEPTH = 2;
const isLookedInto = (name: string) => !name.startsWith('.') && name !== 'node_modules';

/**
 * Lists the nested repositories in a folder, except for submodules and worktrees. Worktrees of the project don't get
 * their files.
 */
export async function listInnerRepositories(root: string): Promise<string[]> {
  const submodules = await listSubmodules(root);
  const listIn = async (above: string, depth: number): Promise<string[]> => {
    const entries = await readdir(join(root, above), { withFileTypes: true }).catch(() => []);
    const folders = entries.filter((entry) => entry.isDirectory() && isLookedInto(entry.name));
    const found = await mapWithConcurrency(FOLDERS_AT_ONCE, folders, async ({ name }) => {
      const path = above ? `${above}/${name}` : name;
      if (!hasGitEntry(join(root, path))) return depth < MAX_DEPTH ? listIn(path, depth + 1) : [];
      return submodules.includes(path) || (await isOwnWorktree(root, path)) ? [] : [path];
    });
    return found.flat();
  };
  return (await listIn('', 1)).sort();
}

/**
 * Returns the lines for `.git/info/exclude` that make git ignore a nested worktree. A comment distinguishes them from
 * the user's own rules.
 */
const ignoreLinesFor = (path: string) => [
  `# A worktree of this repository: ${path}`,
  `${createIgnoreRule(path)}/`,
];

/** Removes ignore rules for former worktrees if the project has files of its own in their folders now. */
async function removeOutdatedIgnoreLines(root: string): Promise<void> {
  const file = join(await resolveCommonGitFolder(findGitFolder(root) ?? root), 'info/exclude');
  const text = (await readFileIfPresent(file)) ?? '';
  let kept = text;
  for (const [, name = ''] of text.matchAll(/^# A worktree of this repository: (.+)$/gm)) {
    // Keeps the rule if there is no such folder here: all checkouts of the repository share the rules.
    const isTaken = isFolder(join(root, name)) && !(await isOwnWorktree(root, name));
    if (isTaken) kept = kept.replace(`${ignoreLinesFor(name).join('\n')}\n`, '');
  }
  if (kept !== text) await writeFileAtomically(file, kept, 0o644);
}

/**
 * Returns the error message for a commit that would include a nested repository, or null if there is none. Git would
 * only record that repository's current commit, and nobody else would get its files. Nested worktrees of the same
 * repository are ignored instead.
 */
export async function findInnerRepository(
  root: string,
  run: GitRunOptions,
  stagedOnly = false,
): Promise<string | null> {
  await removeOutdatedIgnoreLines(root);
  const gitlinks = await listNewGitlinks(root, run);
  const submodules = gitlinks.length > 0 ? await listSubmodules(root, run) : [];
  const untracked = stagedOnly
    ? []
    : await runGitListCommand(['ls-files', '--others', '--exclude-standard', '-z'], root, run);
  const unlistedGitlinks = gitlinks.filter((path) => !submodules.includes(path));
  const untrackedRepositories = untracked
    .filter((path) => path.endsWith('/'))
    .map((path) => path.slice(0, -1));
  for (const path of [...unlistedGitlinks, ...untrackedRepositories]) {
    if (!(await isOwnWorktree(root, path))) return refusalOfInnerRepository(path);
    // Ignores a nested worktree, because its changes are committed on its own branch.
    await addLocalIgnoreRules(root, ignoreLinesFor(path), run);
    const unstage = ['--literal-pathspecs', 'rm', '--cached', '--force', '--quiet', '--', path];
    if (unlistedGitlinks.includes(path)) await runGit(unstage, root, run);
  }
  return null;
}
