/*
 * Builds real repositories in a temporary folder and checks what becomes of a checkout's
 * submodules when it moves to a commit that has removed them. Before each test the project still
 * has both submodules, while a second worktree of it holds the commit without them. Tests move the
 * project there through `follow`, then look at the files on disk as well as the git status.
 */
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../project-fixture';
import { fastForward } from './fast-forward';
import { fastForwardAndDeleteRemovedSubmodules } from './former-submodules';
import { fastForwardProjectFolder } from './replace-carried-files';

let project: string;
const git = (...args: string[]) => runGit(args, project);
const filesOf = (name: string) => readdir(join(project, name)).then((names) => names.sort());
const follow = (commit: string) =>
  fastForwardAndDeleteRemovedSubmodules(project, commit, () => fastForward(project, commit));

/** A commit that replaces the submodule “own” with files of the project, and removes the submodule “gone”. */
let merged: string;
beforeEach(async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  const library = join(folder, 'library');
  project = join(folder, 'shop');
  for (const repository of [library, project]) {
    await mkdir(repository);
    await makeRepository(repository);
  }
  await setGitIdentity(project);
  for (const name of ['gone', 'own']) {
    // Git refuses by default to clone a submodule from a local path, so the permission is given
    // for this one command.
    const add = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add'];
    await git(...add, library, name);
  }
  await git('commit', '-qm', 'Libraries');
  const chat = join(folder, 'chat');
  // A worktree shares its objects with the project, so the commit made there can be merged without
  // a fetch.
  await git('worktree', 'add', '-q', chat);
  await runGit(['rm', '-q', 'gone', 'own'], chat);
  await mkdir(join(chat, 'own'));
  await commitFile(chat, 'own/readme.md', 'Ours now');
  merged = await runGit(['rev-parse', 'HEAD'], chat);
});

it('a merge can replace a submodule with regular files', async () => {
  await follow(merged);
  expect(await git('status', '--porcelain')).toBe('');
  expect((await readdir(project)).sort()).toEqual(['.git', '.gitmodules', 'own', 'readme.md']);
  expect(await filesOf('own')).toEqual(['readme.md']);
  // Removed submodules wait inside `.git` under a name with “former” until the merge has
  // succeeded; none may stay behind.
  expect(await filesOf('.git')).not.toContainEqual(expect.stringContaining('former'));
});

it('merging a commit that the checkout already contains deletes no submodules', async () => {
  // HEAD is no ancestor of its own parent, so the list of removed submodules stays empty. A plain
  // comparison of the two commits would count both as removed.
  await follow(await git('rev-parse', 'HEAD^'));
  expect(await filesOf('gone')).toEqual(['.git', 'readme.md']);
  expect(await git('status', '--porcelain')).toBe('');
});

it("a merge doesn't delete a removed submodule with changed files that are marked as “assume unchanged” in git", async () => {
  const file = join(project, 'gone/readme.md');
  await runGit(['update-index', '--assume-unchanged', 'readme.md'], join(project, 'gone'));
  await writeFile(file, 'mine');
  await follow(merged);
  expect(await readFile(file, 'utf8')).toBe('mine');
  // One submodule that has to stay doesn't keep the other from being replaced.
  expect(await filesOf('own')).toEqual(['readme.md']);
});

it('a failed merge restores all submodules', async () => {
  // This untracked file keeps “own” in place, so its `readme.md` blocks the new one and git
  // refuses after “gone” was already moved away.
  await writeFile(join(project, 'own/notes.txt'), 'mine');
  await expect(follow(merged)).rejects.toThrow('own/readme.md');
  expect(await filesOf('own')).toEqual(['.git', 'notes.txt', 'readme.md']);
  expect(await filesOf('gone')).toEqual(['.git', 'readme.md']);
  await rm(join(project, 'own/notes.txt'));
  expect(await git('status', '--porcelain')).toBe('');
});

it.each(['gone', 'parts/gone'])(
  "a merge doesn't replace a submodule that contains the user's own files: %s",
  async (name) => {
    // For `parts/gone` the place is `parts`: the new file then replaces the folder around the
    // submodule, not the submodule itself.
    const [place = ''] = name.split('/');
    if (place !== name) {
      await mkdir(join(project, place));
      await git('mv', 'gone', name);
      await git('commit', '-qm', 'Parts');
    }
    const chat = join(project, '../other');
    await git('worktree', 'add', '-q', chat);
    await runGit(['rm', '-qr', place], chat);
    await rm(join(chat, place), { recursive: true, force: true });
    await commitFile(chat, place, 'Ours now');
    const commit = await runGit(['rev-parse', 'HEAD'], chat);
    const notes = join(project, name, 'notes.txt');
    await writeFile(notes, 'mine');
    await expect(follow(commit)).rejects.toThrow(`${name} would be lost.`);
    await expect(fastForwardProjectFolder(project, commit)).rejects.toThrow(
      `other content at ${name}.`,
    );
    expect(await readFile(notes, 'utf8')).toBe('mine');
    await rm(notes);
    // The same commit goes through once the user's file is gone, so that file alone was the
    // obstacle.
    await follow(commit);
    expect(await readFile(join(project, place), 'utf8')).toBe('Ours now');
  },
);
