/*
 * Checks deletion on real files in a temporary folder. Before each test, a new folder gets a
 * `kept` subtree, which the tests use as the target of symbolic links.
 */
import { mkdir, mkdtemp, readdir, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { removeFolderWithRetries } from './remove-folder-fixture';
import { deleteFileOrFolder } from './remove-tree';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'remove-tree-'));
  await mkdir(join(folder, 'kept/inner'), { recursive: true });
  await writeFile(join(folder, 'kept/inner/file'), '');
});
afterEach(() => removeFolderWithRetries(folder));

it('deleteFileOrFolder removes a folder with everything in it, but not the folders to which its symbolic links lead', async () => {
  await mkdir(join(folder, 'tree/a/b'), { recursive: true });
  // With 32 files at a time, 100 files take four rounds (32 + 32 + 32 + 4), so a partly filled
  // last round is covered too.
  await Promise.all(
    Array.from({ length: 100 }, (_, number) => writeFile(join(folder, `tree/a/b/${number}`), '')),
  );
  await symlink(join(folder, 'kept'), join(folder, 'tree/a/link'));
  await symlink(join(folder, 'kept'), join(folder, 'link'));
  // `link` is itself a symbolic link, unlike the one inside `tree`, and `missing` doesn't exist,
  // which must not cause an error.
  for (const name of ['tree', 'link', 'missing']) await deleteFileOrFolder(join(folder, name));
  expect(await readdir(folder, { recursive: true })).toEqual([
    'kept',
    join('kept', 'inner'),
    join('kept', 'inner', 'file'),
  ]);
});
