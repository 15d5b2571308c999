/*
 * Checks the path functions against a real folder tree on disk, because the outcome depends on
 * symbolic links that the file system resolves. One setup builds a project next to a file and a
 * folder that it must not reach, and all cases share this tree without changing it. Refusals are
 * recognized by the error's name, so the wording of the messages can change freely.
 */
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { openFileInside, resolvePathInside, resolveWritablePath } from './contained-path';

let base = '';
let project = '';

beforeAll(async () => {
  // The temporary folder can itself lie behind a link. The functions return real paths, so the
  // expected paths must start from a real path too.
  base = await realpath(await mkdtemp(join(tmpdir(), 'contained-path-')));
  project = join(base, 'project');
  await mkdir(join(project, 'src'), { recursive: true });
  await mkdir(join(project, '.git'));
  // The name begins with the project's name, so a check that only compares the beginnings of the
  // paths would take this folder for a part of the project.
  await mkdir(join(base, 'project-other'));
  await writeFile(join(base, 'secret.txt'), 'secret');
  await writeFile(join(project, 'src', 'a.txt'), 'a');
  await symlink(join(base, 'secret.txt'), join(project, 'leak.txt'));
  await symlink(base, join(project, 'up'));
  await symlink(join(base, 'missing.txt'), join(project, 'broken.txt'));
  await symlink('src', join(project, 'source'));
  await symlink(project, join(base, 'alias'));
});
afterAll(() => rm(base, { recursive: true, force: true }));

describe('resolvePathInside', () => {
  // In the second case, neither `new` nor `b.txt` exists. The search goes up to `source`, resolves
  // this link to `src` and appends the two missing names. The name `..hidden` starts with two dots
  // but doesn't lead to the parent folder.
  it.each([
    ['src/a.txt', 'src/a.txt'],
    ['source/new/b.txt', 'src/new/b.txt'],
    ['.', ''],
    ['..hidden', '..hidden'],
  ])('returns the real path of %s', async (given, place) => {
    expect(await resolvePathInside(project, given)).toBe(join(project, place));
  });

  it('accepts absolute paths that reach the project through a link', async () => {
    const alias = join(base, 'alias');
    expect(await resolvePathInside(alias, join(alias, 'src/a.txt'))).toBe(
      join(project, 'src/a.txt'),
    );
  });

  // `up/new.txt` doesn't exist, but its parent is a link to the folder above the project, so the
  // resolved path is outside. `src/a.txt/b` fails earlier, because a file can't contain anything.
  it.each([
    '../secret.txt',
    '../project-other/x',
    'leak.txt',
    'up/secret.txt',
    'up/new.txt',
    'broken.txt',
    'src/a.txt/b',
    '/etc/passwd',
    'a\0b',
  ])('refuses %j', async (given) => {
    await expect(resolvePathInside(project, given)).rejects.toMatchObject({ name: 'ToolRefusal' });
  });
});

describe('resolveWritablePath', () => {
  it.each(['.git/config', '.GIT/hooks/pre-commit', '.', 'src/.git', 'src/HEAD'])(
    'refuses %s',
    async (given) => {
      await expect(resolveWritablePath(project, given)).rejects.toMatchObject({
        name: 'ToolRefusal',
      });
    },
  );
});

describe('openFileInside', () => {
  // The cases fail at different steps: `src` can be resolved but is not a regular file, `none.txt`
  // is only noticed when it is opened, and `leak.txt` is refused before that, because it leads
  // outside.
  it.each(['src', 'none.txt', 'leak.txt'])('refuses %s', async (given) => {
    await expect(openFileInside(project, given)).rejects.toMatchObject({ name: 'ToolRefusal' });
  });
});
