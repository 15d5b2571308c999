import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { createTemporaryFolder, makeRepository, setGitIdentity } from '../project-fixture';
import { readGitDiffList } from '../workspace/diffs/git-diffs';
import { copyCheckoutState } from '../workspace/worktrees/copy-checkout-state';
import { readGitPublishState, readStateForCommit } from './publish-state';
import { assertNoUncommittedSubmoduleChanges } from './submodule-changes';

it("uncommitted changes in a chat's submodule are shown only if the chat has made them, and not the user", async () => {
  const home = await createTemporaryFolder(onTestFinished);
  const [project, library] = [join(home, 'shop'), join(home, 'library')];
  for (const folder of [project, library]) {
    await mkdir(folder);
    await makeRepository(folder);
    await setGitIdentity(folder);
  }
  const add = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library, 'lib'];
  await runGit(add, project);
  await runGit(['commit', '-qm', 'Add a library'], project);
  const write = (folder: string, name: string, text: string) =>
    writeFile(join(folder, 'lib', name), text);
  await write(project, 'readme.md', 'half done');
  await write(project, 'new.md', 'half done');
  const refusal = 'The submodule lib has uncommitted changes.';
  await expect(assertNoUncommittedSubmoduleChanges(project)).rejects.toThrow(refusal);

  const openChat = async (source: string, name: string) => {
    const chat = join(home, 'shop-vostrel-worktrees', name);
    await runGit(['worktree', 'add', '-q', '--no-checkout', '-b', name, chat], project);
    await copyCheckoutState(source, chat);
    return chat;
  };
  const chat = await openChat(project, 'first');
  expect(await runGit(['status', '--porcelain'], join(chat, 'lib'))).toMatch(/readme.*new/s);
  expect((await readStateForCommit(chat)).changedFiles).toEqual([]);
  await assertNoUncommittedSubmoduleChanges(chat);
  // The user has to commit all of these changes before a merge. Changes that were copied from the project folder can't
  // be committed, so they aren't shown.
  const shown = async () => [
    (await readGitPublishState(chat)).changedFiles,
    (await readGitDiffList(chat, 'unstaged', [chat])).files.map(({ path }) => path),
  ];
  expect(await shown()).toEqual([[], []]);

  await write(chat, 'readme.md', 'done');
  expect((await readStateForCommit(chat)).changedFiles).toEqual(['lib']);
  expect(await shown()).toEqual([['lib'], ['lib']]);
  await expect(assertNoUncommittedSubmoduleChanges(chat)).rejects.toThrow(refusal);
  // A worktree that continues from this chat gets the same uncommitted changes, which still have to be committed.
  await expect(assertNoUncommittedSubmoduleChanges(await openChat(chat, 'next'))).rejects.toThrow(
    refusal,
  );
  await runGit(['commit', '-qam', 'Done'], join(chat, 'lib'));
  await assertNoUncommittedSubmoduleChanges(chat);
  await rm(join(chat, 'lib/new.md'));
  await assertNoUncommittedSubmoduleChanges(chat);
});
