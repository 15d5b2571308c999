/*
 * Runs real git in temporary folders to check that the worktrees from `createOrRepairWorktree`
 * hold the right files, hooks and submodules. Before each test, a new repository is made and
 * stored in `project`; `begin` creates a worktree from it and returns the path, and an empty
 * `statusOf` means that git sees no difference from the worktree's HEAD. The helpers read
 * `project` when they are called, not when they are defined, so a test can point them at another
 * repository by assigning it.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { runWithoutGitHooks } from '../../../../../../base/node/git';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import { removeFolderWithRetries } from '../../../../../../base/node/remove-folder-fixture';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../../project-fixture';
import { findCheckout } from './checkout';
import { createOrRepairWorktree } from './create-worktree';

let folder: string;
let project: string;
const git = (...args: string[]) => runGit(args, project);

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  await mkdir(project);
  await makeRepository(project);
  await setGitIdentity(project);
});

/**
 * The request is spread last, so a test can override a default, even with `undefined`. A failed
 * creation is turned into a rejection, which lets tests check the message with `rejects.toThrow`.
 */
async function begin(request = {}): Promise<string> {
  const creation = await createOrRepairWorktree(
    { originalProjectPath: project, carryFrom: project, createBranch: true, ...request },
    { isProjectRootRegistered: () => true, registerProjectRoot: async () => {} },
  );
  if (!creation.success) throw new Error(creation.error);
  return creation.context.resolvedProjectPath;
}
const statusOf = (worktree: string) => runGit(['status', '--porcelain'], worktree);

it('a new worktree has no uncommitted changes if another program switches branches during its creation', async () => {
  for (let number = 0; number < 60; number += 1) {
    await writeFile(join(project, `${number}.txt`), 'one');
  }
  await commitFile(project, 'a.txt', 'one');
  await git('checkout', '-qb', 'other');
  // Even-numbered files are deleted on `other` and odd-numbered ones get new content. If a
  // worktree took its files from one branch and its HEAD from the other, nearly every file would
  // show up in its status.
  for (let number = 0; number < 60; number += 2) await rm(join(project, `${number}.txt`));
  for (let number = 1; number < 60; number += 2) {
    await writeFile(join(project, `${number}.txt`), 'two');
  }
  await commitFile(project, 'b.txt', 'two');
  const others = async () => {
    for (let round = 0; round < 12; round += 1) {
      // Even rounds switch to `main` and odd ones to `other`, and the commit that follows also
      // moves the branch. The creations therefore meet both a changing HEAD and changing branch
      // tips.
      await git('checkout', '-q', round % 2 ? 'other' : 'main');
      await commitFile(project, `${round}.md`, 'more');
    }
  };
  // The first result belongs to `others` and is skipped. The three creations also run at the same
  // time as each other.
  const [, ...worktrees] = await Promise.all([others(), begin(), begin(), begin()]);
  for (const worktree of worktrees) expect(await statusOf(worktree)).toBe('');
});

it('a new worktree keeps its files even if the post-checkout hook fails', async () => {
  // Git passes the previous HEAD as `$1` and a flag as `$3`, which is 1 when a branch was checked
  // out. A new worktree has no previous HEAD, so 40 zeros are expected. The hook writes its file
  // before it fails, which proves that it ran.
  const hook = '#!/bin/sh\necho "$1 $3" > hooked.txt\nexit 1\n';
  await writeFile(join(project, '.git/hooks/post-checkout'), hook, { mode: 0o755 });
  const worktree = await begin();
  expect(await readFile(join(worktree, 'hooked.txt'), 'utf8')).toBe(`${'0'.repeat(40)} 1\n`);
  expect((await readdir(worktree)).sort()).toEqual(['.git', 'hooked.txt', 'readme.md']);
});

it("a new worktree uses the project's hooks even if git ignores their folder", async () => {
  const hooks = join(project, '.husky/_');
  await mkdir(hooks, { recursive: true });
  // The pattern `*` also matches the `.gitignore` itself, so nothing in this folder is ever
  // committed and a plain checkout wouldn't bring the hooks along.
  await writeFile(join(hooks, '.gitignore'), '*');
  // Git passes the file with the commit message as `$1`. The exit code of `grep` becomes that of
  // the hook, so a message without a line that starts with `fix: ` is refused.
  const refusal = '#!/bin/sh\ngrep -q "^fix: " "$1"\n';
  await writeFile(join(hooks, 'commit-msg'), refusal, { mode: 0o755 });
  await git('config', 'core.hooksPath', '.husky/_');
  // The second worktree is created while hooks are turned off. That must only affect the creation:
  // later commits in the worktree still have to run the hook.
  for (const worktree of [await begin(), await runWithoutGitHooks(() => begin())]) {
    expect(await statusOf(worktree)).toBe('');
    const commit = ['commit', '-q', '--allow-empty', '-m'];
    await expect(runGit([...commit, 'Anything'], worktree)).rejects.toThrow();
    await runGit([...commit, 'fix: a fault'], worktree);
  }
});

it("a new worktree gets the project's submodules, but no other nested repositories", async () => {
  const library = join(folder, 'library');
  await mkdir(library);
  await makeRepository(library);
  // By default, git refuses to clone a submodule from a local path, so the protocol is allowed for
  // this one command.
  const add = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add'];
  await git(...add, library, 'lib/inner');
  await git('commit', '-qm', 'Library');
  // With the library gone, the submodule's files can only come from the project's own copy.
  await removeFolderWithRetries(library);
  await mkdir(join(project, 'unlisted'));
  await makeRepository(join(project, 'unlisted'));
  await writeFile(join(project, 'lib/inner/half-done.txt'), 'mine');

  const worktree = await begin();
  const inner = join(worktree, 'lib/inner');
  expect(await readdir(worktree)).not.toContain('unlisted');
  expect((await readdir(inner)).sort()).toEqual(['.git', 'half-done.txt', 'readme.md']);
  await rm(join(inner, 'half-done.txt'));
  expect(await statusOf(worktree)).toBe('');
  await writeFile(join(inner, 'readme.md'), 'changed');
  // `runGit` trims its output, so the space that git prints before the `M` of an unstaged change
  // is missing.
  expect(await statusOf(worktree)).toBe('M lib/inner');
  await expect(git('worktree', 'remove', worktree)).rejects.toThrow('submodules');

  await runGit(['submodule', '--quiet', 'update', '--init'], worktree);
  expect(await statusOf(project)).toBe('M lib/inner\n?? unlisted/');

  // A commit made in the worktree's submodule must survive the deletion of the worktree, so it is
  // looked up through the project's submodule afterwards.
  await commitFile(inner, 'work.txt', 'done');
  const commit = await runGit(['rev-parse', 'HEAD'], inner);
  await removeFolderWithRetries(worktree);
  expect(await runGit(['cat-file', '-t', commit], join(project, 'lib/inner'))).toBe('commit');
  const again = await begin({ carryFrom: undefined });
  expect(await readdir(join(again, 'lib/inner'))).toContain('readme.md');

  // This file would otherwise be carried into the next worktree and make its status non-empty.
  await rm(join(project, 'lib/inner/half-done.txt'));
  // Simulates a `git pull` that changes the submodule's commit in the project, but not in the submodule's folder.
  await git('update-index', '--cacheinfo', `160000,${commit},lib/inner`);
  await git('commit', '-qm', 'Newer library');
  const newest = await begin();
  expect(await readdir(join(newest, 'lib/inner'))).toContain('work.txt');
  expect(await statusOf(newest)).toBe('');
});

it('creating a worktree fails with the name of the branch or file that is in the way', async () => {
  // Git can't have a branch `vostrel` together with branches whose names start with `vostrel/`.
  await git('branch', 'vostrel');
  await expect(begin()).rejects.toThrow('git branch -m vostrel NEW-NAME, then try again.');
  await git('branch', '-m', 'vostrel', 'own');
  const container = `${project}-vostrel-worktrees`;
  // Without `force`, `rm` rejects if the path is missing, so this also relies on the failed
  // attempt having created the folder.
  await rm(container, { recursive: true });
  await writeFile(container, '');
  await expect(begin()).rejects.toThrow(`Vostrel can't create the folder ${container}`);
});

it('creating a worktree works in a submodule that was opened as a project', async () => {
  const library = join(folder, 'library');
  await git('clone', '--quiet', project, library);
  const add = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add'];
  await git(...add, library, 'inner');
  const before = await git('status', '--porcelain');
  const outer = project;
  // From here on, `git` and `begin` work in the submodule. The outer project's status was read
  // before, because a worktree folder beside `inner` would lie inside the outer project and must
  // not show up there.
  project = join(project, 'inner');
  const own = { mode: 'local', path: project, repoRoot: project };
  expect(await findCheckout(project, project)).toMatchObject(own);
  const worktree = await begin();
  const beside = { mode: 'worktree', path: worktree, repoRoot: project };
  expect(await findCheckout(project, worktree)).toMatchObject(beside);
  expect(await statusOf(outer)).toBe(before);
});

it('creating a worktree works in a project whose git folder is stored elsewhere', async () => {
  // Moves the existing git folder to `history` and leaves a `.git` file in the project that points
  // there. The project's path can then no longer be derived from where the git folder lies.
  await git('init', '-q', '--separate-git-dir', join(folder, 'history'));
  expect(await findCheckout(project, project)).toMatchObject({ mode: 'local', path: project });
  const worktree = await begin();
  const own = await findCheckout(worktree, worktree);
  expect(own).toMatchObject({ mode: 'worktree', path: worktree, repoRoot: project });
  const ofUser = join(folder, 'of-user');
  await git('worktree', 'add', '-q', ofUser);
  // For a worktree that the user added himself, the root is the worktree and not the project.
  expect(await findCheckout(ofUser, ofUser)).toMatchObject({ path: ofUser, repoRoot: ofUser });
});

it("a new worktree contains the committed version of a file with merge conflicts, and copies of files whose names aren't valid UTF-8", async () => {
  // The bytes are `n`, 0xff, `.` and `t`. 0xff never occurs in valid UTF-8, so a string can't hold
  // this name without changing it, and the paths are built as buffers. Git prints the byte in
  // octal, as `\377`.
  const name = Buffer.from([0x6e, 0xff, 0x2e, 0x74]);
  const pathOf = (place: string) => Buffer.concat([Buffer.from(`${place}/`), name]);
  await git('checkout', '-qb', 'other');
  await commitFile(project, 'readme.md', 'theirs');
  await git('checkout', '-q', 'main');
  await commitFile(project, 'readme.md', 'ours');
  await expect(git('merge', 'other')).rejects.toThrow();
  await writeFile(pathOf(project), 'mine');
  const worktree = await begin();
  expect(await readFile(join(worktree, 'readme.md'), 'utf8')).toBe('ours');
  expect(await readFile(pathOf(worktree), 'utf8')).toBe('mine');
  expect(execFileSync('git', ['status', '--porcelain'], { cwd: worktree }).toString()).toBe(
    '?? "n\\377.t"\n',
  );
});

it('a new worktree gets a file that was renamed only in case, even if git ignores case', async () => {
  // With this setting, git matches `README.md` to its entry `readme.md` and doesn't report it as a
  // new file.
  await git('config', 'core.ignorecase', 'true');
  await rename(join(project, 'readme.md'), join(project, 'README.md'));
  expect(await readdir(await begin())).toContain('README.md');
});
