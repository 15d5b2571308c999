/*
 * Checks which version of a submodule ends up in a chat's commits when the main branch has moved
 * on to a newer one. Each test starts with a project and a chat worktree whose lib submodule is
 * one commit behind main, then merges main and commits. A checkout that is merely outdated must
 * follow the merge, while a version that was checked out or committed in the chat must be kept.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { prepareCheckoutForGitCommand } from '../../../../../local/agent-runtime/tools/prepare-for-git';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../project-fixture';
import { copyCheckoutState } from '../workspace/worktrees/copy-checkout-state';
import { commitWorkspaceChanges } from './commit';
import { readCheckoutStateForCommit } from './publish-state';

let project: string;
let chat: string;
const inChat = (...args: string[]) => runGit(args, chat);
const inLibrary = (...args: string[]) => runGit(args, join(chat, 'lib'));
const named = (commit = 'HEAD') => inChat('rev-parse', `${commit}:lib`);
const commit = () => commitWorkspaceChanges(chat, 'Work');

/**
 * Git stores reflog times in whole seconds. Waiting 1.1 seconds guarantees that the next entry has
 * a later time than the entries before it.
 */
const waitForNextReflogSecond = () => new Promise((resolve) => setTimeout(resolve, 1100));

/** Creates a chat whose checkout contains a submodule, and then updates the submodule on the main branch. */
beforeEach(async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  const source = join(folder, 'library');
  project = join(folder, 'shop');
  chat = join(folder, 'shop-vostrel-worktrees', 'chat');
  for (const repository of [source, project]) {
    await mkdir(repository);
    await makeRepository(repository);
    await setGitIdentity(repository);
  }
  // Git refuses to clone submodules from local paths by default, so the file protocol is allowed
  // for this command.
  const add = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', source, 'lib'];
  await runGit(add, project);
  await commitFile(project, 'page.txt', 'old');
  await runGit(['worktree', 'add', '-q', '--no-checkout', '-b', 'chat', chat], project);
  await copyCheckoutState(project, chat);
  await commitFile(join(project, 'lib'), 'new.txt', 'new');
  // This commit also records the new library commit, so main and main^ name different versions of
  // lib.
  await commitFile(project, 'page.txt', 'new');
  await waitForNextReflogSecond();
});

it("if a merge changes a submodule's version, the outdated submodule checkout is updated instead of being committed", async () => {
  await inChat('merge', '-q', 'main');
  expect((await readCheckoutStateForCommit(chat)).changedFiles).toEqual([]);
  expect(await inLibrary('rev-parse', 'HEAD')).toBe(await named('main'));

  // Unlike the merge, this moves the submodule's own HEAD. The older version now counts as the
  // chat's choice and is committed.
  await inLibrary('checkout', '-q', 'HEAD^');
  await writeFile(join(chat, 'work.txt'), 'done');
  expect(await commit()).toMatchObject({ success: true });
  expect(await named()).toBe(await named('main^'));
});

it("an agent's commit after a merge conflict doesn't revert a submodule to an older commit", async () => {
  await commitFile(chat, 'page.txt', 'other');
  // Both branches changed page.txt, so the merge stops with a conflict and the command fails as
  // expected.
  await inChat('merge', '-q', 'main').catch(() => {});
  await writeFile(join(chat, 'page.txt'), 'both');
  const command = 'git add -A && git commit -qm Merge';
  const { end } = await prepareCheckoutForGitCommand(command, chat);
  await inChat('add', '-A');
  await inChat('commit', '-qm', 'Merge');
  await end();
  expect(await named()).toBe(await named('main'));
});

it("merging the main branch keeps a chat's own submodule version, even if the chat's commit of that version was undone with git reset", async () => {
  await commitFile(join(chat, 'lib'), 'own.txt', 'own');
  const own = await inLibrary('rev-parse', 'HEAD');
  await commit();
  await waitForNextReflogSecond();
  // This reset moves the branch and the index but not the submodule's checkout, which stays at the
  // chat's own commit and therefore shows up as a change.
  await inChat('reset', '-q', 'HEAD^');
  expect((await readCheckoutStateForCommit(chat)).changedFiles).toEqual(['lib']);
  await inChat('merge', '-q', 'main');
  await commit();
  expect(await named()).toBe(own);
});
