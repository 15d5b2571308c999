/*
 * Tests how uncommitted changes inside a submodule affect what a chat's worktree shows and may
 * commit. Each test starts from a project that has just added the submodule `lib`, and `openChat`
 * copies the state of a checkout, including such changes, into a new worktree. Changes that came
 * along from the user's project must not count as the chat's, whereas later edits in the chat must
 * block its commit until they are committed in the submodule.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { createTemporaryFolder, makeRepository, setGitIdentity } from '../project-fixture';
import { readGitDiffList } from '../workspace/diffs/git-diffs';
import { copyCheckoutState } from '../workspace/worktrees/copy-checkout-state';
import { createGitCommit, findCommitObstacle } from './commit';
import { draftCommitMessageUnlessFilesChange } from './commit-snapshot';
import { readCheckoutStateForCommit, readGitPublishState } from './publish-state';
import { assertNoUncommittedSubmoduleChanges } from './submodule-changes';

let home: string;
let project: string;
const write = (folder: string, name: string, text: string) =>
  writeFile(join(folder, 'lib', name), text);

/**
 * The worktree starts without files, because `copyCheckoutState` fills it from `source`. That may
 * be another chat, but the worktree is added from the project either way, as they share one
 * repository.
 */
async function openChat(source: string, name: string): Promise<string> {
  const chat = join(home, 'shop-vostrel-worktrees', name);
  await runGit(['worktree', 'add', '-q', '--no-checkout', '-b', name, chat], project);
  await copyCheckoutState(source, chat);
  return chat;
}

/** Creates a project with a new submodule that isn't committed yet. */
beforeEach(async () => {
  home = await createTemporaryFolder(onTestFinished);
  project = join(home, 'shop');
  const library = join(home, 'library');
  for (const folder of [project, library]) {
    await mkdir(folder);
    await makeRepository(folder);
    await setGitIdentity(folder);
  }
  // Git refuses to clone submodules from local paths by default, so the option allows it for this
  // one command.
  const add = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library, 'lib'];
  await runGit(add, project);
});

it('a chat can commit a submodule that the user has added, but not before the changes in it are committed', async () => {
  const chat = await openChat(project, 'first');
  await write(chat, 'readme.md', 'By the agent');
  await expect(assertNoUncommittedSubmoduleChanges(chat)).rejects.toThrow('The submodule lib has');
  await runGit(['commit', '-qam', 'Done'], join(chat, 'lib'));
  await assertNoUncommittedSubmoduleChanges(chat);
  expect(await findCommitObstacle(chat)).toBeNull();
  await draftCommitMessageUnlessFilesChange(chat, async () => 'Add a library');
  expect(await createGitCommit(chat, 'Add a library')).toMatchObject({ success: true });
  expect(await runGit(['ls-tree', '--name-only', 'HEAD'], chat)).toBe(
    '.gitmodules\nlib\nreadme.md',
  );
});

it("uncommitted changes in a chat's submodule are shown only if the chat has made them, and not the user", async () => {
  // Commits the addition itself, so that only the changes inside `lib` are left to tell apart.
  await runGit(['commit', '-qm', 'Add a library'], project);
  await write(project, 'readme.md', 'half done');
  await write(project, 'new.md', 'half done');
  const refusal = 'The submodule lib has uncommitted changes.';
  await expect(assertNoUncommittedSubmoduleChanges(project)).rejects.toThrow(refusal);

  const chat = await openChat(project, 'first');
  // Proves that the user's tracked and untracked changes did reach the chat, so the empty lists
  // below don't come from an incomplete copy.
  expect(await runGit(['status', '--porcelain'], join(chat, 'lib'))).toMatch(/readme.*new/s);
  expect((await readCheckoutStateForCommit(chat)).changedFiles).toEqual([]);
  await assertNoUncommittedSubmoduleChanges(chat);
  const shown = async () => [
    (await readGitPublishState(chat)).changedFiles,
    (await readGitDiffList(chat, 'unstaged', [chat])).files.map(({ path }) => path),
  ];
  expect(await shown()).toEqual([[], []]);

  // The text now differs from the copied “half done”, which makes `lib` a change of the chat.
  await write(chat, 'readme.md', 'done');
  expect((await readCheckoutStateForCommit(chat)).changedFiles).toEqual(['lib']);
  expect(await shown()).toEqual([['lib'], ['lib']]);
  await expect(assertNoUncommittedSubmoduleChanges(chat)).rejects.toThrow(refusal);
  // A chat opened from another chat takes over its changes as changes that still block, unlike
  // those from the user's project.
  await expect(assertNoUncommittedSubmoduleChanges(await openChat(chat, 'next'))).rejects.toThrow(
    refusal,
  );
  // `-a` takes in tracked files only, so `new.md` stays behind untracked, just as it was copied,
  // and doesn't block.
  await runGit(['commit', '-qam', 'Done'], join(chat, 'lib'));
  await assertNoUncommittedSubmoduleChanges(chat);
  await rm(join(chat, 'lib/new.md'));
  await assertNoUncommittedSubmoduleChanges(chat);
});
