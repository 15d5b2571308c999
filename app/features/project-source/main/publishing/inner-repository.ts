import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { mapWithConcurrency } from '../../../../../base/common/map-with-concurrency';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import { isSameFolder } from '../../../../../base/node/canonical-path';
import {
  commonGitFolderOf,
  excludeFromGit,
  type GitRunOptions,
  gitFolderOf,
  hasGitEntry,
  ignoreRuleFor,
  listWithGit,
  parseGitSettings,
  returnOnGitError,
  runGit,
} from '../../../../../base/node/git';
import { isFolder } from '../../../../../base/node/is-folder';
import { readFileIfPresent } from '../../../../../base/node/private-file';

const FOLDERS_AT_ONCE = 16;

/** Where the submodules of a checkout lie, as its `.gitmodules` says. */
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

/** False for a repository that was committed as a mere pointer, which nobody can follow. */
export const isInSubmodule = async (root: string, path: string): Promise<boolean> =>
  (await listSubmodules(root)).some((known) => `${path}/`.startsWith(`${known}/`));

/** The paths that are about to become pointers to a commit of another repository. */
async function listNewPointers(root: string, run: GitRunOptions): Promise<string[]> {
  const list = ['diff', '--cached', '--raw', '--no-renames', '--diff-filter=AT', '-z'];
  const records = await listWithGit(list, root, run);
  return records.filter((_, place) => place % 2 === 1 && / 160000 /.test(records[place - 1] ?? ''));
}

export const refusalOfInnerRepository = (path: string): string =>
  `“${path}” is a Git repository of its own, and its files would be missing from the commit. Move ${path}/.git elsewhere to keep them in this project, add it as a submodule, or name it in .gitignore. Then try again.`;

/** Whether a folder among the files is another checkout of their own repository. */
async function isOwnWorktree(root: string, path: string): Promise<boolean> {
  if (!hasGitEntry(join(root, path))) return false;
  const common = [root, join(root, path)].map(async (folder) =>
    commonGitFolderOf(gitFolderOf(folder) ?? folder),
  );
  const [own, inner] = await Promise.all(common);
  return isSameFolder(own, inner);
}

/** Nobody looks further down for them. */
const DEEPEST = 2;
const isLookedInto = (name: string) => !name.startsWith('.') && name !== 'node_modules';

/** The repositories of their own that lie in a folder: no other checkout of it gets their files. */
export async function listInnerRepositories(root: string): Promise<string[]> {
  const submodules = await listSubmodules(root);
  const listIn = async (above: string, depth: number): Promise<string[]> => {
    const entries = await readdir(join(root, above), { withFileTypes: true }).catch(() => []);
    const folders = entries.filter((entry) => entry.isDirectory() && isLookedInto(entry.name));
    const found = await mapWithConcurrency(FOLDERS_AT_ONCE, folders, async ({ name }) => {
      const path = above ? `${above}/${name}` : name;
      if (!hasGitEntry(join(root, path))) return depth < DEEPEST ? listIn(path, depth + 1) : [];
      return submodules.includes(path) || (await isOwnWorktree(root, path)) ? [] : [path];
    });
    return found.flat();
  };
  return (await listIn('', 1)).sort();
}

/** By what git overlooks another checkout among the files, and how that is told from the user's own rules. */
const rulesFor = (path: string) => [
  `# A worktree of this repository: ${path}`,
  `${ignoreRuleFor(path)}/`,
];

/** Where a worktree was, there may be files of the project by now. */
async function forgetFormerWorktrees(root: string): Promise<void> {
  const file = join(await commonGitFolderOf(gitFolderOf(root) ?? root), 'info/exclude');
  const text = (await readFileIfPresent(file)) ?? '';
  let kept = text;
  for (const [, name = ''] of text.matchAll(/^# A worktree of this repository: (.+)$/gm)) {
    // The rules hold for all checkouts, and most have nothing there.
    const isTaken = isFolder(join(root, name)) && !(await isOwnWorktree(root, name));
    if (isTaken) kept = kept.replace(`${rulesFor(name).join('\n')}\n`, '');
  }
  if (kept !== text) await writeFileAtomically(file, kept, 0o644);
}

/**
 * Why a commit must wait for its user: of a repository that lies among the files, git would note no more
 * than which commit it is at, and nobody else would ever have its files.
 */
export async function findInnerRepository(
  root: string,
  run: GitRunOptions,
  stagedOnly = false,
): Promise<string | null> {
  await forgetFormerWorktrees(root);
  const pointers = await listNewPointers(root, run);
  const submodules = pointers.length > 0 ? await listSubmodules(root, run) : [];
  const others = stagedOnly
    ? []
    : await listWithGit(['ls-files', '--others', '--exclude-standard', '-z'], root, run);
  const unknown = pointers.filter((path) => !submodules.includes(path));
  const inner = others.filter((path) => path.endsWith('/')).map((path) => path.slice(0, -1));
  for (const path of [...unknown, ...inner]) {
    if (!(await isOwnWorktree(root, path))) return refusalOfInnerRepository(path);
    // What is done there has a branch of its own.
    await excludeFromGit(root, rulesFor(path), run);
    const unstage = ['--literal-pathspecs', 'rm', '--cached', '--force', '--quiet', '--', path];
    if (unknown.includes(path)) await runGit(unstage, root, run);
  }
  return null;
}
