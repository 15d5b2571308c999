/*
 * Tests chats that work in git worktrees, using the real application, a test cloud and a real
 * repository. Before each test, a project with a git identity is created, bound to the cloud and
 * given one chat, whose id the helpers share through the variables below. The helpers call the
 * application through the bridge of its page, so `page` has to be replaced after a restart. One
 * test follows a chat into a worktree, through a push and back, the other kills the application in
 * the middle of a move.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it, onTestFailed, vi } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { runGit } from '../base/node/git';
import { REHEARSAL_MODEL_ID } from '../local/runtime-link';
import { TestApplication, TestCloud } from './application-fixture';
import { WAIT } from './eventually';
import {
  bindProject,
  type CloudClient,
  callBridge,
  createCloudClient,
  signIn,
} from './signed-in-window';

let cloud: TestCloud;
let application: TestApplication;
let page: Page;
let ask: CloudClient;
let project: string;
let conversationId: string;

beforeEach(async () => {
  cloud = await TestCloud.start();
  application = await TestApplication.start(cloud.address);
  onTestFailed(() => console.log(application.output));
  project = join(application.home, 'shop');
  await mkdir(project);
  await makeRepository(project);
  for (const [name, value] of [
    ['user.name', 'Ada'],
    ['user.email', 'ada@example.com'],
  ]) {
    // Stored in the repository itself, because git refuses to commit without a name and an email
    // address.
    await runGit(['config', String(name), String(value)], project);
  }
  page = await application.page();
  ask = await createCloudClient(cloud);
  const bound = await bindProject(page, ask, project);
  await signIn(application, cloud);
  await connected();
  const conversation = await ask('POST', '/chat/conversations', {
    project_id: bound.id,
    checkout_binding_id: bound.checkout_binding_id,
    model_selection: { provider: 'openrouter', model_id: REHEARSAL_MODEL_ID },
    permission_mode: 'full_access',
  });
  conversationId = String(conversation.id);
}, 120_000);
afterEach(async () => {
  await application.remove();
  await cloud.stop();
});

const connected = () =>
  vi.waitFor(
    async () =>
      expect(await callBridge(page, 'getStatus')).toMatchObject({ runtimeConnected: true }),
    WAIT,
  );

/**
 * Asks the agent to write a file, and waits until it appears in the given folder. This also proves
 * which folder the agent works in, because a file written elsewhere lets the wait time out.
 */
async function letAgentWrite(name: string, folder: string): Promise<void> {
  await callBridge(page, 'sidecar.submitPrompt', {
    conversationId,
    message: `write ${name}: Good day`,
    clientMessageId: name,
    modelSelection: { provider: 'openrouter', model_id: REHEARSAL_MODEL_ID },
  });
  await vi.waitFor(
    async () => expect(await readFile(join(folder, name), 'utf8')).toBe('Good day\n'),
    WAIT,
  );
}

interface Moved {
  success: boolean;
  context: { resolvedProjectPath: string; branch: string };
}
const moveToWorktree = () =>
  callBridge<Moved>(page, 'moveConversationToWorktree', {
    conversationId,
    projectPath: project,
    baseBranch: 'main',
  });

it('a chat works in a worktree of its own, is committed and pushed, and comes back', async () => {
  await writeFile(join(project, 'readme.md'), 'Changed');
  const { context } = await moveToWorktree();
  const { resolvedProjectPath: worktree, branch } = context;
  await letAgentWrite('notes.txt', worktree);
  // The project keeps its own change, and the agent's notes.txt doesn't show up in it. Git puts a
  // space before the M of an unstaged change, which is missing here because the output arrives
  // trimmed.
  expect(await runGit(['status', '--porcelain'], project)).toBe('M readme.md');

  const scope = { conversationId, projectPath: worktree };
  const changes = await callBridge(page, 'getGitDiffList', worktree);
  expect(changes).toMatchObject({
    files: [
      { path: 'readme.md', status: 'modified' },
      { path: 'notes.txt', status: 'untracked' },
    ],
  });
  const remote = join(application.home, 'remote.git');
  await runGit(['init', '-q', '--bare', remote], application.home);
  // Added in the project, but the push from the worktree finds it too, because worktrees share the
  // repository's configuration.
  await runGit(['remote', 'add', 'origin', remote], project);
  expect(
    await callBridge(page, 'runGitAction', { ...scope, operation: 'push', expectedBranch: branch }),
  ).toMatchObject({ message: 'Committed and pushed successfully.' });
  // The commit message is derived from the two changed files: the first is named and the other is
  // counted.
  expect(await runGit(['log', '-1', '--format=%s', branch], remote)).toBe(
    'Update readme.md and 1 more file',
  );

  await callBridge(page, 'moveConversationToLocal', { conversationId, projectPath: project });
  await letAgentWrite('home.txt', project);
  expect(await readdir(worktree)).not.toContain('home.txt');
}, 120_000);

it('leaves the project as it was when the application dies while a worktree is made', async () => {
  const hook = join(project, '.git/hooks/post-checkout');
  // Git runs this hook after checking out files. The marker file tells the test that the worktree
  // is being made, and the sleep leaves three seconds to kill the application before git finishes.
  await writeFile(hook, '#!/bin/sh\ntouch "$HOME/checked-out"\nsleep 3\n', { mode: 0o755 });
  const before = await runGit(['status', '--porcelain', '--branch'], project);
  // Not awaited, because the application dies before it can answer. The empty catch keeps the
  // rejection from failing the test.
  moveToWorktree().catch(() => {});
  await vi.waitFor(async () => {
    expect(await readdir(application.home)).toContain('checked-out');
  }, WAIT);
  await application.kill();
  expect(await runGit(['status', '--porcelain', '--branch'], project)).toBe(before);

  await application.resume();
  // The old page belonged to the killed process. The helpers read this variable on each call, so
  // they use the new page from here on.
  page = await application.page();
  await connected();
  const { context } = await moveToWorktree();
  await letAgentWrite('notes.txt', context.resolvedProjectPath);
}, 120_000);
