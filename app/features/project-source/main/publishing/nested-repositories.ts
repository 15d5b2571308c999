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
  runGitAndSplitOutputAtNul,
} from '../../../../../base/node/git';
import { isFolder } from '../../../../../base/node/is-folder';
import { readFileIfPresent } from '../../../../../base/node/private-file';

const FOLDERS_AT_ONCE = 16;

/** Lists the paths of a checkout's submodules, as named in `.gitmodules`. */
export async function listSubmodules(
  root: string,
  gitOptions: GitRunOptions = {},
): Promise<string[]> {
  if (!existsSync(join(root, '.gitmodules'))) return [];
  const readFile = ['config', '--null', '--file', '.gitmodules'];
  const readPaths = [...readFile, '--get-regexp', '^submodule\\..*\\.path$'];
  const settings = await runGit(readPaths, root, { ...gitOptions, preserveOutput: true }).catch(
    returnOnGitError(''),
  );
  return parseGitSettings(settings).map(({ value }) => value);
}

/**
 * Returns whether a path is inside a submodule. Other nested repositories don't count, even if they were committed,
 * because nobody can fetch them.
 */
export const isInSubmodule = async (root: string, path: string): Promise<boolean> =>
  (await listSubmodules(root)).some((known) => `${path}/`.startsWith(`${known}/`));

/**
 * Lists the paths of nested repositories that were newly staged. Git stages only a link to their commit, not their
 * files.
 */
async function listNewGitlinks(root: string, gitOptions: GitRunOptions): Promise<string[]> {
  const list = ['diff', '--cached', '--raw', '--no-renames', '--diff-filter=AT', '-z'];
  // Git lists the modes of each path before the path itself. The mode 160000 stands for a link to another repository's
  // commit.
  const fields = await runGitAndSplitOutputAtNul(list, root, gitOptions);
  return fields.filter((_field, index) => {
    const isPath = index % 2 === 1;
    return isPath && / 160000 /.test(fields[index - 1] ?? '');
  });
}

export const createNestedRepositoryMessage = (path: string): string =>
  `“${path}” is a separate Git repository, so the commit would not contain its files. To include them, move ${path}/.git elsewhere. Otherwise, add the folder as a submodule or to .gitignore. Then try again.`;

/** Returns whether a folder is another worktree of the same repository. */
async function isOwnWorktree(root: string, path: string): Promise<boolean> {
  if (!hasGitEntry(join(root, path))) return false;
  const findCommonGitFolder = async (folder: string) =>
    resolveCommonGitFolder(findGitFolder(folder) ?? folder);
  const [ownGitFolder, nestedGitFolder] = await Promise.all([
    findCommonGitFolder(root),
    findCommonGitFolder(join(root, path)),
  ]);
  return isSameFolder(ownGitFolder, nestedGitFolder);
}

/** The number of folder levels that are searched for nested repositories. */
const MAX_DEPTH = 2;
const isSearched = (name: string) => !name.startsWith('.') && name !== 'node_modules';

/**
 * Lists the nested repositories in a folder, except for submodules and worktrees. New worktrees of the project don't
 * contain the files of these repositories.
 */
export async function listNestedRepositories(root: string): Promise<string[]> {
  const submodules = await listSubmodules(root);
  const searchFolder = async (parent: string, depth: number): Promise<string[]> => {
    const entries = await readdir(join(root, parent), { withFileTypes: true }).catch(() => []);
    const folders = entries.filter((entry) => entry.isDirectory() && isSearched(entry.name));
    const repositories = await mapWithConcurrency(FOLDERS_AT_ONCE, folders, async ({ name }) => {
      const path = parent ? `${parent}/${name}` : name;
      const isRepository = hasGitEntry(join(root, path));
      if (!isRepository) return depth < MAX_DEPTH ? searchFolder(path, depth + 1) : [];
      if (submodules.includes(path)) return [];
      return (await isOwnWorktree(root, path)) ? [] : [path];
    });
    return repositories.flat();
  };
  const paths = await searchFolder('', 1);
  return paths.sort();
}

/**
 * Returns the lines for `.git/info/exclude` that make git ignore a nested worktree. A comment distinguishes them from
 * the user's own rules.
 */
const ignoreLinesFor = (path: string) => [
  `# A worktree of this repository: ${path}`,
  `${createIgnoreRule(path)}/`,
];

/** Removes ignore rules for former worktrees whose folders now contain files of the project. */
async function removeOutdatedIgnoreLines(root: string): Promise<void> {
  const file = join(await resolveCommonGitFolder(findGitFolder(root) ?? root), 'info/exclude');
  const text = (await readFileIfPresent(file)) ?? '';
  let updatedText = text;
  for (const [, name = ''] of text.matchAll(/^# A worktree of this repository: (.+)$/gm)) {
    // Skip folders that don't exist in this worktree. Other worktrees share the exclude file and may still need their
    // rules.
    if (!isFolder(join(root, name))) continue;
    const isStillWorktree = await isOwnWorktree(root, name);
    if (isStillWorktree) continue;
    updatedText = updatedText.replace(`${ignoreLinesFor(name).join('\n')}\n`, '');
  }
  if (updatedText !== text) await writeFileAtomically(file, updatedText, 0o644);
}

/** Makes git ignore a nested worktree, whose changes are committed on its own branch. */
async function excludeNestedWorktree(
  root: string,
  path: string,
  isStaged: boolean,
  gitOptions: GitRunOptions,
): Promise<void> {
  await addLocalIgnoreRules(root, ignoreLinesFor(path), gitOptions);
  if (!isStaged) return;
  const unstage = ['--literal-pathspecs', 'rm', '--cached', '--force', '--quiet', '--', path];
  await runGit(unstage, root, gitOptions);
}

/**
 * Returns an error message if the commit would include a nested repository, otherwise null. Git would only record that
 * repository's current commit, not its files. Nested worktrees of the same repository cause no error. Also stages
 * untracked submodules, which later steps of the commit would otherwise reject.
 */
export async function getNestedRepositoryErrorMessage(
  root: string,
  gitOptions: GitRunOptions,
  stagedOnly = false,
): Promise<string | null> {
  await removeOutdatedIgnoreLines(root);
  const gitlinks = await listNewGitlinks(root, gitOptions);
  const untracked = stagedOnly
    ? []
    : await runGitAndSplitOutputAtNul(
        ['ls-files', '--others', '--exclude-standard', '-z'],
        root,
        gitOptions,
      );
  // Untracked nested repositories are listed as a folder, while ordinary untracked folders are listed file by file.
  const untrackedRepositories = untracked
    .filter((path) => path.endsWith('/'))
    .map((path) => path.slice(0, -1));
  const paths = [...gitlinks, ...untrackedRepositories];
  const submodules = new Set(paths.length > 0 ? await listSubmodules(root, gitOptions) : []);
  const newSubmodules = untrackedRepositories.filter((path) => submodules.has(path));
  if (newSubmodules.length > 0) {
    await runGit(['--literal-pathspecs', 'add', '--', ...newSubmodules], root, gitOptions);
  }
  for (const path of paths.filter((path) => !submodules.has(path))) {
    const isWorktree = await isOwnWorktree(root, path);
    if (!isWorktree) return createNestedRepositoryMessage(path);
    await excludeNestedWorktree(root, path, gitlinks.includes(path), gitOptions);
  }
  return null;
}
