/*
 * Checks with real git how a submodule gets into a chat's worktree and how the user's changes to
 * it are taken out again. Each test starts with `source`, the repository from which `project` has
 * its submodule `lib`. A test first changes these two, then calls `begin` to copy the project's
 * state into `chat`, and may then call `remove`. Renaming `source` makes the submodule's origin
 * unreachable.
 */
import { mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../../project-fixture';
import { describeUnavailableSubmodules } from '../../publishing/unavailable-submodules';
import { removeUserChangesFromWorktree } from '../own-work/remove-user-files';
import { findFilesWithUserChanges } from '../own-work/user-files';
import { copyCheckoutState } from './copy-checkout-state';

let source: string;
let project: string;
let chat: string;
const inProject = (...args: string[]) => runGit(args, project);
const statusOf = (folder: string) => runGit(['status', '--porcelain'], folder);
const filesOf = async () => (await readdir(join(chat, 'lib'))).filter((name) => name !== '.git');

/** Creates the chat's worktree as a copy of the project folder's current state. */
async function begin(): Promise<void> {
  // The worktree starts without files, so whatever it contains afterwards was put there by
  // `copyCheckoutState`.
  await inProject('worktree', 'add', '-q', '--no-checkout', '-b', 'chat', chat);
  await copyCheckoutState(project, chat);
}

/**
 * Expects `lib` to be the only path with changes of the user, then removes them.
 */
async function remove(): Promise<void> {
  const own = await findFilesWithUserChanges(chat);
  expect([...own.keys()]).toEqual(['lib']);
  await removeUserChangesFromWorktree(chat, own);
}

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Lets every git process of the test use local paths as remotes, including those that the tested
  // code starts itself.
  vi.stubEnv('GIT_ALLOW_PROTOCOL', 'file');
  onTestFinished(() => void vi.unstubAllEnvs());
  const folder = await createTemporaryFolder(onTestFinished);
  [source, project] = [join(folder, 'library'), join(folder, 'shop')];
  chat = join(`${project}-vostrel-worktrees`, 'chat');
  for (const repository of [source, project]) {
    await mkdir(repository);
    await makeRepository(repository);
    await setGitIdentity(repository);
  }
  await inProject('submodule', '--quiet', 'add', source, 'lib');
  // The submodule is a clone with its own config, so it doesn't inherit the identity set in the
  // project.
  await setGitIdentity(join(project, 'lib'));
  await inProject('commit', '-qm', 'Library');
});

/**
 * Records a newer commit of `lib` in the project by writing it straight to the index. The folder
 * `project/lib` stays at the older commit and doesn't even have the newer one in its history, so
 * it has to be fetched from `source`.
 */
async function moveForward(): Promise<void> {
  await commitFile(source, 'newer.txt', 'newer');
  const newer = await runGit(['rev-parse', 'HEAD'], source);
  await inProject('update-index', '--cacheinfo', `160000,${newer},lib`);
  await inProject('commit', '-qm', 'Newer library');
}

it('a submodule in a new worktree has the commit that the project records, even if the submodule in the project folder is outdated', async () => {
  await moveForward();
  await begin();
  expect([await statusOf(chat), await filesOf()]).toEqual(['', ['newer.txt', 'readme.md']]);
  expect([...(await findFilesWithUserChanges(chat)).keys()]).toEqual([]);
});

it("a submodule in a new worktree stays empty if its commit is unavailable, and doesn't count as changed", async () => {
  await moveForward();
  await rename(source, `${source}-away`);
  await begin();
  // Git reports a submodule that isn't checked out as unchanged, so the empty folder doesn't count
  // as a deletion.
  expect([await statusOf(chat), await filesOf()]).toEqual(['', []]);
  expect([...(await findFilesWithUserChanges(chat)).keys()]).toEqual([]);
});

it("a submodule in a new worktree contains the user's own commits until the user excludes them from the chat", async () => {
  await commitFile(join(project, 'lib'), 'mine.txt', 'private');
  await begin();
  expect([await statusOf(chat), await filesOf()]).toEqual(['M lib', ['mine.txt', 'readme.md']]);
  // Stages the user's commit, so that removal has to reset the index as well as the submodule's
  // files.
  await runGit(['add', 'lib'], chat);
  await remove();
  expect([await statusOf(chat), await filesOf()]).toEqual(['', ['readme.md']]);
  expect(await statusOf(project)).toBe('M lib');
});

it("removing the user's submodule changes from a chat fetches the submodule's original commit if the commit is missing", async () => {
  await commitFile(join(project, 'lib'), 'mine.txt', 'private');
  await moveForward();
  await begin();
  await rename(source, `${source}-away`);
  // The order matters: `prune` keeps whatever a ref or the reflog still reaches, so both are
  // cleared first. After that the recorded commit is gone from the project's submodule, and with
  // `source` renamed it can't be fetched either.
  await inProject('-C', 'lib', 'update-ref', '-d', 'refs/remotes/origin/main');
  await inProject('-C', 'lib', 'reflog', 'expire', '--expire=now', '--all');
  await inProject('-C', 'lib', 'prune', '--expire=now');
  await expect(remove()).rejects.toThrow(/lib can't be restored.* Run git -C \S+lib' fetch/);
  await rename(`${source}-away`, source);
  await remove();
  expect([await statusOf(chat), await filesOf()]).toEqual(['', ['newer.txt', 'readme.md']]);
});

it("removing the user's submodule changes from a chat fails if it would overwrite an ignored file, and suggests a command that keeps the file", async () => {
  const library = join(project, 'lib');
  // The user's commit deletes `readme.md` and ignores it, while the commit recorded in HEAD still
  // contains it. Going back would therefore write over the ignored file, which git does without
  // asking unless told otherwise.
  await runGit(['rm', '-q', 'readme.md'], library);
  await commitFile(library, '.gitignore', 'readme.md');
  await begin();
  const ignoredFile = join(chat, 'lib', 'readme.md');
  await writeFile(ignoredFile, 'ignored');
  await expect(remove()).rejects.toThrow(
    /lib can't be restored.* checkout --no-overwrite-ignore /s,
  );
  expect(await readFile(ignoredFile, 'utf8')).toBe('ignored');
});

it("the warning about an unpushed submodule contains the command to push it and the subjects of the user's commits", async () => {
  await commitFile(join(project, 'lib'), 'mine.txt', 'mine');
  await begin();
  const commit = async () => {
    await commitFile(join(chat, 'lib'), 'work.txt', 'work');
    await runGit(['commit', '-qam', 'Work'], chat);
    return describeUnavailableSubmodules(chat);
  };
  expect(await commit()).toContain('To push it, including your “mine.txt”, run git -C ');
  // Drops the user's commit along with the first `work.txt`, so the second warning is about the
  // new commit alone and mentions nothing of the user's.
  await runGit(['reset', '-q', '--hard', 'origin/main'], join(chat, 'lib'));
  expect(await commit()).toContain('To push it, run git -C ');
});

it.each(['uncommitted', 'committed'])(
  "when the user's submodule is removed from a chat, the agent's work in the submodule is saved (%s)",
  async (kind) => {
    // The submodule is added but not committed, so HEAD doesn't contain it. Removing it deletes
    // its whole folder, and the agent's work survives only as a backup.
    await inProject('submodule', '--quiet', 'add', source, 'new');
    await begin();
    const submodule = join(chat, 'new');
    await setGitIdentity(submodule);
    await commitFile(submodule, 'work.ts', 'By the agent');
    // Undoes the commit but leaves `work.ts` in the folder as an untracked file.
    if (kind === 'uncommitted') await runGit(['reset', '-q', 'HEAD^'], submodule);
    const own = await findFilesWithUserChanges(chat);
    expect([...own.keys()].sort()).toEqual(['.gitmodules', 'new']);
    const [kept] = await removeUserChangesFromWorktree(chat, own);
    expect(await statusOf(chat)).toBe('');
    // The backup is read through the project's submodule, because the one in the chat no longer
    // exists.
    const show = ['show', `${kept?.commit}:work.ts`];
    expect(await runGit(show, join(project, 'new'))).toBe('By the agent');
  },
);
