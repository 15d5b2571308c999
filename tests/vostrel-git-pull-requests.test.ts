import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { runGit } from '../base/node/git/patient-git-fixture';
import { eventually } from './eventually';
import { LoopbackProviders, type ModelRequest } from './loopback-providers';
import { WorkingApplication } from './working-application';

const CLAUDE = { provider: 'anthropic', model_id: 'anthropic_claude_opus_5_5' };

/** Writes a file when it is asked to, and has a message for its commit. */
function play({ body }: ModelRequest) {
  const isAsked = body.includes('"tools"') && body.includes('Write notes');
  if (!isAsked || body.includes('tool_result')) return { text: 'Keep notes' };
  return {
    calls: [
      { name: 'write_file', arguments: { file_path: 'notes.md', content: 'Drafts are kept.\n' } },
    ],
  };
}

async function start() {
  const providers = new LoopbackProviders(play);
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

it("a chat's branch is pushed, proposed, named to the agent and merged into the project", async () => {
  const { providers, working } = await start();
  const { folder, project } = await newProject(working);
  const chat = await working.newChat('full_access', CLAUDE, project);
  await working.submit(chat, 'Write notes', 'first', CLAUDE);
  const worktree = await eventually(async () => {
    const place = await working.folderOf(chat);
    expect(await readFile(join(place, 'notes.md'), 'utf8')).toBe('Drafts are kept.\n');
    return place;
  });
  // As the chat's page asks after each turn; the first backup brings the project to Vostrel Git.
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
    ...{ project_id: project.id, action: 'create', head, base: 'main' },
    ...{ title: 'Keep notes', body: '' },
  });
  const view = await working.call('refreshGitActionView', scope);
  expect(view).toMatchObject({
    snapshot: { scopedPrInfo: { number, state: 'OPEN' }, mergePrDisabled: false },
    conversation: { metadata: { pull_request: { number, branch: head } } },
  });

  await working.submit(chat, 'Is it open?', 'second', CLAUDE);
  await eventually(() => {
    const read = providers.requests.find(({ body }) => body.includes('Is it open?'))?.body ?? '';
    expect(read).toContain(`\\"number\\":${number}`);
  });

  const merge = { ...scope, operation: 'merge-pr', prNumber: number };
  expect(await working.call('runGitAction', merge)).toMatchObject({
    message: `Merged PR #${number}.`,
    conversation: { metadata: { pull_request: { number, state: 'MERGED' } } },
  });
  const { token } = await working.ask('POST', '/forge/tokens', {
    ...{ project_id: project.id, scope: 'write' },
  });
  const address = new URL(await runGit(['remote', 'get-url', 'origin'], folder));
  Object.assign(address, { username: 'x-access-token', password: token });
  const copy = join(working.application.home, 'copy');
  const certificate = join(working.application.home, '.vostrel', 'vostrel-git.pem');
  const env = { ...process.env, GIT_SSL_CAINFO: certificate };
  await runGit(['clone', '--quiet', '--branch', 'main', address.href, copy], folder, { env });
  expect(await readFile(join(copy, 'notes.md'), 'utf8')).toBe('Drafts are kept.\n');
}, 300_000);
