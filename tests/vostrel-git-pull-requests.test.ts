import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { runGit } from '../base/node/git/run-git-fixture';
import { eventually } from './eventually';
import { type ModelRequest, SimulatedProviders } from './simulated-providers';
import { WorkingApplication } from './working-application';

const CLAUDE = { provider: 'anthropic', model_id: 'anthropic_claude_opus_5_5' };

const CALLS: Record<string, { name: string; arguments: Record<string, unknown> }> = {
  'Write notes': {
    name: 'write_file',
    arguments: { file_path: 'notes.md', content: 'Drafts are kept.\n' },
  },
  'Read them': { name: 'read_file', arguments: { file_path: 'notes.md' } },
  'Write more': {
    name: 'write_file',
    arguments: { file_path: 'more.md', content: 'Texts are, too.\n' },
  },
};

function play({ body }: ModelRequest) {
  const places = Object.keys(CALLS).map((prompt) => ({ prompt, at: body.lastIndexOf(prompt) }));
  const newest = places.reduce((one, other) => (other.at > one.at ? other : one));
  const call = newest.at > body.lastIndexOf('tool_result') && CALLS[newest.prompt];
  return body.includes('"tools"') && call ? { calls: [call] } : { text: 'Keep notes' };
}

async function start() {
  const providers = new SimulatedProviders(play);
  const working = await WorkingApplication.start(async () => {}, await providers.start());
  onTestFinished(async () => {
    await working.stop();
    providers.stop();
  });
  const state = { redacted_label: '1234', validation_status: 'valid', last_validated_at: null };
  const keys = { anthropic_api_key: 'sk-ant-key-of-the-user-1234' };
  await working.call('credentials.saveApiKeys', keys, { anthropic: state });
  return { providers, working };
}

async function newProject(working: WorkingApplication) {
  const { path: folder } = await working.call<{ path: string }>(
    'session.createProjectFolder',
    'My Shop',
  );
  const { checkout, project_origin } = await working.call(
    'getProjectCheckoutRegistration',
    folder,
    'import',
  );
  const facts = { name: 'My Shop', checkout, project_origin };
  const project = await working.ask('POST', '/projects', facts);
  await working.call('registerProjectPath', folder);
  return { folder, project: project as unknown as WorkingApplication['checkout'] };
}

it('a chat pushes its branch, its pull request is merged, and the next changes start from the merged work', async () => {
  const { providers, working } = await start();
  const { folder, project } = await newProject(working);
  const chat = await working.newChat('full_access', CLAUDE, project);
  await working.submit(chat, 'Write notes', 'first', CLAUDE);
  const worktree = await eventually(async () => {
    const place = await working.getChatFolder(chat);
    expect(await readFile(join(place, 'notes.md'), 'utf8')).toBe('Drafts are kept.\n');
    return place;
  });
  // Requests a backup like the chat's page does after each turn. The first backup connects the project with Vostrel
  // Git.
  const place = { projectId: project.id, projectPath: folder };
  expect(await working.call('custodyRequestBackup', place)).toEqual({ success: true });
  await eventually(async () => {
    expect(await runGit(['config', 'vostrel.initialized'], folder)).toBe('true');
  });

  const scope = { conversationId: chat, projectPath: worktree };
  const push = await working.call('runGitAction', { ...scope, operation: 'push' });
  expect(push).toMatchObject({ message: 'Committed and pushed successfully.' });
  const head = await runGit(['symbolic-ref', '--short', 'HEAD'], worktree);
  const { number } = await working.ask('POST', '/forge/pull-requests', {
    project_id: project.id,
    action: 'create',
    head,
    base: 'main',
    title: 'Keep notes',
    body: '',
  });
  await eventually(async () => {
    expect(await working.call('refreshGitActionView', scope)).toMatchObject({
      snapshot: { scopedPrInfo: { number, state: 'OPEN' }, mergePrDisabled: false },
      conversation: { metadata: { pull_request: { number, branch: head } } },
    });
  });

  await working.submit(chat, 'Is it open?', 'second', CLAUDE);
  await eventually(() => {
    const read = providers.requests.find(({ body }) => body.includes('Is it open?'))?.body ?? '';
    expect(read).toContain(`Pull request: #${number}, open`);
  });

  const merge = { ...scope, operation: 'merge-pr', prNumber: number };
  expect(await working.call('runGitAction', merge)).toMatchObject({
    message: `Merged PR #${number}.`,
    conversation: { metadata: { pull_request: { number, state: 'MERGED' } } },
  });
  const merged = await runGit(['rev-parse', 'main'], folder);
  expect(await readFile(join(folder, 'notes.md'), 'utf8')).toBe('Drafts are kept.\n');

  const other = await working.newChat('full_access', CLAUDE, project);
  await working.submit(other, 'Read them', 'third', CLAUDE);
  await eventually(() => {
    const { body = '' } =
      providers.requests.findLast((one) => one.body.includes('Read them')) ?? {};
    expect(body).toContain('Drafts are kept.');
  });

  await working.submit(chat, 'Write more', 'fourth', CLAUDE);
  const next = await eventually(async () => {
    const found = await working.getChatFolder(chat);
    expect(await readFile(join(found, 'more.md'), 'utf8')).toBe('Texts are, too.\n');
    return found;
  });
  expect(next).not.toBe(worktree);
  await eventually(() => {
    expect(providers.requests.at(-1)?.body).toContain('has everything that was merged');
  });
  expect(await runGit(['rev-parse', 'HEAD'], next)).toBe(merged);
  const { metadata } = await working.ask('GET', `/chat/conversations/${chat}`);
  expect(metadata).toMatchObject({
    worktrees: { items: [{ path: worktree, branch: head, pull_request: { number } }] },
  });
});
