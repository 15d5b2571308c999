import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { lstat, readdir, rename, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { succeeds } from '../../../../../base/common/succeeds';
import { gitFolderOf, isAgreed, listWithGit, runGit } from '../../../../../base/node/git';
import { removeTree } from '../../../../../base/node/remove-tree';
import { readHead } from '../workspace/worktrees/take-over-state';

const SUBMODULE = ':160000';

/** The submodules that a commit has no more, with the commits that they are to be at now. */
async function listFormer(root: string, commit: string) {
  // What the checkout has beyond that commit stays.
  const isBehind = isAgreed(runGit(['merge-base', '--is-ancestor', 'HEAD', commit], root));
  if (!(await isBehind)) return [];
  const range = ['--raw', '--no-renames', '--no-abbrev', '--diff-filter=DT', '-z', 'HEAD', commit];
  const fields = await listWithGit(['diff-tree', '-r', ...range, '--'], root);
  return fields.flatMap((field, place) => {
    const [mode, , noted] = field.split(' ');
    const name = fields[place + 1] ?? '';
    return mode === SUBMODULE ? [{ name, folder: join(root, name), noted }] : [];
  });
}

export const foldersOf = (name: string): string[] =>
  name.split('/').flatMap((_, depth, parts) => (depth ? parts.slice(0, depth).join('/') : []));

/** Git deletes a submodule with all work in it where a file is to come, or in the place of its folder. */
export async function findLostSubmodule(root: string, commit: string): Promise<string | undefined> {
  const left: string[] = [];
  for (const { name, folder } of await listFormer(root, commit)) {
    if ((await readdir(folder).catch(() => [])).length > 0) left.push(name);
  }
  if (left.length === 0) return undefined;
  const range = ['--name-only', '--no-renames', '--diff-filter=AT', '-z', 'HEAD', commit];
  const coming = new Set(await listWithGit(['diff-tree', '-r', ...range, '--'], root));
  return left.find((name) => [name, ...foldersOf(name)].some((place) => coming.has(place)));
}

/** Whether all that lies there is in its history, which git keeps elsewhere. */
async function hasNothingOfItsOwn(folder: string, noted?: string): Promise<boolean> {
  const link = await lstat(join(folder, '.git')).catch(() => null);
  if (!link?.isFile() || existsSync(join(folder, '.gitmodules'))) return false;
  if ((await readHead(folder)).commit !== noted) return false;
  // Of changes that git is told to overlook, its status says nothing.
  const files = await listWithGit(['ls-files', '-v', '-z'], folder);
  if (!files.every((file) => file.startsWith('H '))) return false;
  return (await runGit(['status', '--porcelain', '--ignored'], folder)) === '';
}

/**
 * Git never removes the files of a submodule that is none any more: they would pass for a repository that
 * nobody has added, or keep away what is to come in their place.
 */
export async function leavingFormerSubmodules(
  root: string,
  commit: string,
  moveForward: () => Promise<unknown>,
): Promise<void> {
  const aside: { folder: string; place: string }[] = [];
  try {
    for (const { folder, noted } of await listFormer(root, commit)) {
      if (!(await hasNothingOfItsOwn(folder, noted).catch(() => false))) continue;
      const place = join(gitFolderOf(root) ?? root, `former-submodule-${randomUUID()}`);
      // It stays where git's own folder is on another disk.
      if (await succeeds(rename(folder, place))) aside.push({ folder, place });
    }
    await moveForward();
  } catch (error) {
    for (const { folder, place } of aside) {
      // Git may have made an empty one.
      await rmdir(folder).catch(() => {});
      await rename(place, folder).catch((reason) =>
        console.warn(`The files of ${folder} are in ${place} now:`, reason),
      );
    }
    throw error;
  }
  for (const { place } of aside) {
    await removeTree(place).catch((reason) => console.warn(`${place} has stayed:`, reason));
  }
}
