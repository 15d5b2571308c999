import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import { createTemporaryFolder, makeRepository, setGitIdentity } from '../../project-fixture';
import { copyCheckoutState } from './copy-checkout-state';
import { createWorktreeNotesForAgent } from './describe-files';

it("the notes for an agent list the user's uncommitted changes and the nested repositories that are missing from the agent's worktree", async () => {
  const project = join(await createTemporaryFolder(onTestFinished), 'shop');
  for (const path of ['', 'api', 'packages/web', 'node_modules/tool', 'parts', 'worktrees']) {
    const folder = join(project, path);
    await mkdir(folder, { recursive: true });
    if (path !== 'worktrees') await makeRepository(folder);
  }
  await setGitIdentity(project);
  const git = (...args: string[]) => runGit(args, project);
  await git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', './parts', 'parts');
  await git('commit', '-qm', 'Parts');
  await git('worktree', 'add', '-q', '-b', 'mine', 'worktrees/mine');
  await writeFile(join(project, 'todo.txt'), 'private');
  const chat = join(`${project}-vostrel-worktrees`, 'chat');
  await git('worktree', 'add', '-q', '--no-checkout', '-b', 'chat', chat);
  await copyCheckoutState(project, chat);

  const told = await createWorktreeNotesForAgent(chat, project);
  expect(told).toMatch(/^These files contain the user's uncommitted changes: todo\.txt\. /);
  expect(told).toContain(
    'These nested Git repositories are missing from this worktree: api, packages/web. ',
  );
  expect(await createWorktreeNotesForAgent(project, project)).toBe('');
});
