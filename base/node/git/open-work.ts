import { existsSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { ifNothing } from './git-answers';
import { listWithGit, runGit } from './run-git';

const SUBMODULE = ':160000 ';

export const foldersOf = (name: string): string[] =>
  name.split('/').flatMap((_, depth, parts) => (depth ? parts.slice(0, depth).join('/') : []));

const listChanged = (root: string, range: readonly string[], filter: string): Promise<string[]> => {
  const flags = ['--name-only', '--no-renames', `--diff-filter=${filter}`, '-z'];
  return listWithGit(['diff-tree', '-r', ...flags, ...range, '--'], root);
};

/** The submodules of one commit that another one has no more. */
export async function listFormerSubmodules(
  root: string,
  ...range: [from: string, to: string]
): Promise<string[]> {
  const flags = ['--raw', '--no-renames', '--no-abbrev', '--diff-filter=DT', '-z'];
  const fields = await listWithGit(['diff-tree', '-r', ...flags, ...range, '--'], root);
  return fields.filter((_, place) => fields[place - 1]?.startsWith(SUBMODULE));
}

/** Whether all that lies in a submodule is in its history, which git keeps elsewhere. */
export async function hasNothingOfItsOwn(root: string, name: string): Promise<boolean> {
  const folder = join(root, name);
  const link = await lstat(join(folder, '.git')).catch(() => null);
  if (!link?.isFile() || existsSync(join(folder, '.gitmodules'))) return false;
  const noted = await runGit(['rev-parse', `HEAD:${name}`], root);
  if ((await runGit(['rev-parse', 'HEAD'], folder)) !== noted) return false;
  // Of changes that git is told to overlook, its status says nothing.
  const files = await listWithGit(['ls-files', '-v', '-z'], folder);
  if (!files.every((file) => file.startsWith('H '))) return false;
  return (await runGit(['status', '--porcelain', '--ignored'], folder)) === '';
}

/** Git deletes a submodule with all work in it where a file is to come, or in the place of its folder. */
export async function findLostSubmodule(root: string, from: string, to: string) {
  const former = await listFormerSubmodules(root, from, to);
  if (former.length === 0) return undefined;
  const coming = new Set(await listChanged(root, [from, to], 'AT'));
  for (const name of former) {
    if (![name, ...foldersOf(name)].some((place) => coming.has(place))) continue;
    if ((await readdir(join(root, name)).catch(() => [])).length === 0) continue;
    if (!(await hasNothingOfItsOwn(root, name).catch(() => false))) return name;
  }
  return undefined;
}

/** Git forgets a new file that is staged, and in no commit, when a file is to come where its folder is. */
async function findLostStagedFile(root: string, added: ReadonlySet<string>) {
  const flags = ['--name-only', '--no-renames', '--diff-filter=A', '-z', 'HEAD'];
  const staged = await listWithGit(['diff-index', '--cached', ...flags, '--'], root);
  return staged.find((name) => foldersOf(name).some((folder) => added.has(folder)));
}

/** Whatever git is told, a merge of two lines of work replaces what the user has it ignore. */
async function findLostIgnoredFile(root: string, added: ReadonlySet<string>) {
  const input = [...added].join('\0');
  const ask = ['check-ignore', '-z', '--stdin'];
  for (const name of input ? await listWithGit(ask, root, { input }).catch(ifNothing([])) : []) {
    for (const place of [name, ...foldersOf(name)]) {
      const status = await lstat(join(root, place)).catch(() => null);
      if (status && (place === name || !status.isDirectory())) return place;
    }
  }
  return undefined;
}

/**
 * Fails where git would delete work that is in no commit, and say nothing, as it merges another commit into
 * a checkout, or switches to it.
 */
export async function assertOpenWorkStays(
  root: string,
  commit: string,
  { isSwitch = false } = {},
): Promise<void> {
  const read = (...args: string[]) => runGit(args, root).catch(ifNothing(''));
  const head = await read('rev-parse', '--verify', '--quiet', 'HEAD^{commit}');
  if (!head) return;
  // Histories that were begun apart have nothing in common.
  const from =
    (isSwitch ? head : await read('merge-base', head, commit)) ||
    (await runGit(['hash-object', '-t', 'tree', '--stdin'], root, { input: '' }));
  const added = new Set(await listChanged(root, [from, commit], 'A'));
  const lost =
    (await findLostSubmodule(root, from, commit)) ??
    (await findLostStagedFile(root, added)) ??
    (from === head ? undefined : await findLostIgnoredFile(root, added));
  if (!lost) return;
  const words = `${lost} would be lost. Move it elsewhere first.`;
  throw Object.assign(new Error(words), { code: 'OPEN_WORK_IN_THE_WAY' });
}
