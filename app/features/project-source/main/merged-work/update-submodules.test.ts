/*
 * Runs `updateSubmodules` on real repositories in a temporary folder. The setup puts a project
 * with one submodule into the state after a fast-forward: the project's HEAD names the newer
 * submodule commit, while the older one is still checked out. The tests then read the submodule's
 * file to see which commit it has. They share paths that the setup reassigns, so they can't run
 * concurrently.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../project-fixture';
import { updateSubmodules } from './update-submodules';

let project: string;
let library: string;
let before: string;
const git = (...args: string[]) => runGit(args, project);
const inLibrary = (...args: string[]) => runGit(args, library);
const readLibrary = () => readFile(join(library, 'page.txt'), 'utf8');

/** Sets up a project whose latest commit points to a newer submodule commit than the one checked out. */
beforeEach(async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  const source = join(folder, 'library');
  project = join(folder, 'shop');
  library = join(project, 'lib');
  for (const repository of [source, project]) {
    await mkdir(repository);
    await makeRepository(repository);
    await setGitIdentity(repository);
  }
  await commitFile(source, 'page.txt', 'old');
  // Git refuses to clone submodules from local paths by default, so this command needs the
  // setting.
  await git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', source, 'lib');
  await git('commit', '-qm', 'Library');
  before = await git('rev-parse', 'HEAD');
  // This commit exists only in the submodule's own checkout. The reset below leaves it in the
  // object store, so the update needs no fetch.
  await commitFile(library, 'page.txt', 'new');
  await git('commit', '-qam', 'Newer library');
  await inLibrary('reset', '--quiet', '--hard', 'HEAD^');
});

it('submodules are updated together with their project, and keep the branch that is checked out in them', async () => {
  expect(await updateSubmodules(project, before)).toEqual([]);
  expect(await readLibrary()).toBe('new');
  expect(await inLibrary('branch', '--show-current')).toBe('main');
  expect(await git('status', '--porcelain')).toBe('');

  // The revert makes the project name the older submodule commit again. No fast-forward leads back
  // to an ancestor, so this covers the detached checkout.
  const newer = await git('rev-parse', 'HEAD');
  await git('revert', '--no-edit', 'HEAD');
  expect(await updateSubmodules(project, newer)).toEqual([]);
  expect(await readLibrary()).toBe('old');
});

it("updating a project's submodules skips submodules that contain the user's own changes, and returns their names", async () => {
  await writeFile(join(library, 'page.txt'), 'mine');
  expect(await updateSubmodules(project, before)).toEqual(['lib']);
  expect(await readLibrary()).toBe('mine');
  // With this commit, the submodule has diverged from the commit that the project names, so it
  // can't be fast-forwarded.
  await inLibrary('commit', '--quiet', '--all', '--message', 'Mine');
  expect(await updateSubmodules(project, before)).toEqual(['lib']);
  expect(await readLibrary()).toBe('mine');
});
