import {
  GIT_MUTATION_COMMAND_TIMEOUT_MS,
  type GitRunOptions,
  listWithGit,
  parseGitSettings,
  runGit,
} from '../../../../../base/node/git';

/** Where the submodules of a checkout lie, as its `.gitmodules` says. */
export async function listSubmodules(root: string, run: GitRunOptions = {}): Promise<string[]> {
  const ask = [
    'config',
    '--null',
    '--file',
    '.gitmodules',
    '--get-regexp',
    '^submodule\\..*\\.path$',
  ];
  const listing = await runGit(ask, root, { ...run, preserveOutput: true }).catch(() => '');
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

/**
 * Why a commit must wait for its user: of a repository that lies among the files, git would note no more
 * than which commit it is at, and nobody else would ever have its files.
 */
export async function findInnerRepository(
  root: string,
  run: GitRunOptions,
  stagedOnly = false,
): Promise<string | null> {
  const patient = { ...run, timeoutMs: run.timeoutMs ?? GIT_MUTATION_COMMAND_TIMEOUT_MS };
  const pointers = await listNewPointers(root, patient);
  const submodules = pointers.length > 0 ? await listSubmodules(root, patient) : [];
  const others = stagedOnly
    ? []
    : await listWithGit(['ls-files', '--others', '--exclude-standard', '-z'], root, patient);
  const path =
    pointers.find((pointer) => !submodules.includes(pointer)) ??
    others.find((other) => other.endsWith('/'))?.slice(0, -1);
  return path ? refusalOfInnerRepository(path) : null;
}
