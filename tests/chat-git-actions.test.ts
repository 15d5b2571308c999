import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  makeRepository,
  setGitIdentity,
} from '../app/features/project-source/main/project-fixture';
import { runGit } from '../base/node/git/run-git-fixture';
import { WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { openNewChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

let working: WorkingApplication;
let project: string;
const git = (...args: string[]) => runGit(args, project);

beforeEach(async () => {
  working = await WorkingApplication.start(async (folder) => {
    await makeRepository(folder);
    await setGitIdentity(folder);
  });
  project = working.project;
});
afterEach(() => working.stop());

const holds = (folder: string, name: string, text: string) =>
  vi.waitFor(
    async () => expect(await readFile(join(folder, name), 'utf8')).toBe(`${text}\n`),
    WAIT,
  );

interface Moved {
  context: { resolvedProjectPath: string; branch: string };
}
const moveToWorktree = (conversationId: string) =>
  working.call<Moved>('moveConversationToWorktree', {
    conversationId,
    projectPath: project,
    baseBranch: 'main',
  });

it('a chat is moved to a worktree, commits and pushes its work, and moves back to the project folder', async () => {
  const chat = await working.newChat();
  await writeFile(join(project, 'readme.md'), 'Changed');
  const { context } = await moveToWorktree(chat);
  const { resolvedProjectPath: worktree, branch } = context;
  await working.submit(chat, 'write notes.txt: Good day');
  await holds(worktree, 'notes.txt', 'Good day');
  expect(await git('status', '--porcelain')).toBe('M readme.md');

  expect(await working.call('getGitDiffList', worktree)).toMatchObject({
    files: [
      { path: 'readme.md', status: 'modified' },
      { path: 'notes.txt', status: 'untracked' },
    ],
  });
  const remote = join(working.application.home, 'remote.git');
  await runGit(['init', '-q', '--bare', remote], project);
  await git('remote', 'add', 'origin', remote);
  const push = (more = {}) =>
    working.call('runGitAction', {
      conversationId: chat,
      projectPath: worktree,
      operation: 'push',
      expectedBranch: branch,
      ...more,
    });
  // The first push is refused: it contains the user's own commits, which no remote has yet, so the user has to agree.
  expect(await push()).toMatchObject({ success: false, code: 'OWN_COMMITS' });
  const [names, sendsOwnCommits] = [['readme.md'], true];
  expect(await push({ sendsOwnCommits })).toMatchObject({ success: false, ownFiles: names });
  expect(await push({ sendsOwnCommits, ownFiles: { names, takesAlong: true } })).toMatchObject({
    message: 'Committed and pushed successfully.',
  });
  expect(await runGit(['--git-dir=.', 'log', '-1', '--format=%s', branch], remote)).toBe(
    'Update readme.md and 1 more file',
  );
  const home = { conversationId: chat, projectPath: project };
  expect(await working.call('moveConversationToLocal', home)).toMatchObject({
    context: { mode: 'local', resolvedProjectPath: project, branch: 'main' },
  });
});

it("“Commit and push” pushes a chat's branch to the project's remote repository", async () => {
  const { application, page } = working;
  const remote = join(application.home, 'remote.git');
  await runGit(['init', '-q', '--bare', remote], project);
  await git('remote', 'add', 'origin', remote);
  await git('push', '-q', '-u', 'origin', 'main');
  const settings = JSON.stringify({ permissionMode: 'full_access' });
  await page.evaluate(`localStorage.setItem('vostrel.modelSelection.v1', '${settings}')`);
  await openNewChat(page, 'Full access');
  await sendPrompt(page, 'write notes.txt: Good day');
  await page.getByText(/^Worked for/).waitFor(WAIT);
  const press = (name: string | RegExp) => page.getByRole('button', { name }).first().click(WAIT);
  await press('Open side panel');
  await press(/^Changes /);
  await press('Commit and push');
  await page.getByText('Committed and pushed successfully.').waitFor(WAIT);
  await page.getByRole('button', { name: 'Commit and push' }).waitFor({ state: 'hidden', ...WAIT });
  const branches = await runGit(['--git-dir=.', 'branch', '--format=%(refname:short)'], remote);
  const branch = branches.split('\n').find((name) => name !== 'main');
  expect(await runGit(['--git-dir=.', 'show', `${branch}:notes.txt`], remote)).toBe('Good day');
});

it('the project folder stays unchanged if the application is killed while it creates a worktree', async () => {
  const chat = await working.newChat();
  const hook = join(project, '.git/hooks/post-checkout');
  await writeFile(hook, '#!/bin/sh\ntouch "$HOME/checked-out"\nsleep 3\n', { mode: 0o755 });
  const before = await git('status', '--porcelain', '--branch');
  await working.submit(chat, 'write notes.txt: Good day');
  await vi.waitFor(async () => {
    expect(await readdir(working.application.home)).toContain('checked-out');
  }, WAIT);
  await working.application.kill();
  expect(await git('status', '--porcelain', '--branch')).toBe(before);

  await rm(hook);
  await working.restart();
  await working.submit(chat, 'write more.txt: Good day');
  await vi.waitFor(async () => expect(await working.getChatFolder(chat)).not.toBe(project), WAIT);
  await holds(await working.getChatFolder(chat), 'more.txt', 'Good day');
  expect(await git('status', '--porcelain', '--branch')).toBe(before);
});

it("a chat's first change succeeds even if the message server has just crashed", async () => {
  const chat = await working.newChat();
  const status = () => working.call('getStatus');
  const isReachable = { hostActionsState: 'connected', hostActionsAvailable: true };
  await vi.waitFor(async () => expect(await status()).toMatchObject(isReachable), WAIT);
  const toldBefore = working.application.output.length;
  await working.cloud.killMessageServer();
  // Reads the log to find out that the connection was lost. The status may already show the restored connection.
  await vi.waitFor(() => {
    const told = working.application.output.slice(toldBefore);
    expect(told).toMatch(/\[host-actions:nats\] (connection lost|responder unavailable)/);
  }, WAIT);
  await working.submit(chat, 'write notes.txt: Good day');
  await vi.waitFor(async () => expect(await working.getChatFolder(chat)).not.toBe(project), WAIT);
  await holds(await working.getChatFolder(chat), 'notes.txt', 'Good day');
});

it('chats of the same project work in separate worktrees, and continue there after a restart', async () => {
  await git('branch', '-m', 'master');
  await writeFile(join(project, 'readme.md'), 'Changed');
  await writeFile(join(project, 'mine.txt'), 'mine');
  const state = () => git('status', '--porcelain', '--branch');
  const before = await state();
  const chats = [await working.newChat(), await working.newChat()];
  await Promise.all(chats.map((chat) => working.submit(chat, `write notes.txt: ${chat}`)));
  for (const chat of chats) {
    await vi.waitFor(async () => expect(await working.getChatFolder(chat)).not.toBe(project), WAIT);
    const folder = await working.getChatFolder(chat);
    await holds(folder, 'notes.txt', chat);
    expect(await readFile(join(folder, 'readme.md'), 'utf8')).toBe('Changed');
    expect(await readdir(folder)).toContain('mine.txt');
  }
  expect(await state()).toBe(before);

  await working.application.stop();
  await working.restart();
  for (const chat of chats) {
    const folder = await working.getChatFolder(chat);
    await working.submit(chat, 'edit notes.txt: conv => again conv', `again in ${chat}`);
    await holds(folder, 'notes.txt', `again ${chat}`);
    expect(await working.getChatFolder(chat)).toBe(folder);
  }
  expect(await state()).toBe(before);
});
