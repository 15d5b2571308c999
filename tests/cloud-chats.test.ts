/*
 * Drives a running application through a round trip: a chat works locally, moves to a simulated
 * cloud sandbox, gets changed there, and returns with its code, its private `.env` and its preview
 * configuration. The setup starts a simulated GitHub, a preview server, the application and the
 * sandbox in that order, because each takes files or addresses from one before it.
 * `moveNewChatToCloud` returns the facts that `moveBack` needs, so the two run in pairs. The test
 * makes the trip for a project from GitHub if `gh` is installed, and then for the default
 * checkout.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { runGit } from '../base/node/git/run-git-fixture';
import { CloudSandbox } from './cloud-sandbox/cloud-sandbox';
import { startPreviewServer } from './cloud-sandbox/preview-server';
import { eventually, WAIT } from './eventually';
import { GitHub, isGhInstalled } from './github/github';
import { WorkingApplication } from './working-application';

let github: GitHub;
let working: WorkingApplication;
let sandbox: CloudSandbox;
let previews: Awaited<ReturnType<typeof startPreviewServer>>;

beforeEach(async () => {
  // Git prefers this variable to `http.sslCAInfo` from its configuration files, so a value
  // inherited from the shell would override the configuration.
  vi.stubEnv('GIT_SSL_CAINFO', undefined);
  github = await GitHub.start();
  await github.createRepository('ada/shop');
  previews = await startPreviewServer(github.folder);
  const prepare = (project: string) => {
    const home = dirname(project);
    return github.signIn(home, undefined, join(home, 'config'));
  };
  working = await WorkingApplication.start(prepare, {
    ...github.settings,
    NODE_EXTRA_CA_CERTS: previews.certificate,
  });
  // Uses the application's home folder, because the git configuration there redirects GitHub's address to the simulated
  // GitHub.
  vi.stubEnv('HOME', working.application.home);
  // Comes last because it registers forwarding rules with the cloud service at this address, which
  // has to answer by then.
  sandbox = await CloudSandbox.start(working.cloud.address);
});
afterEach(async () => {
  // Stops everything in the reverse order of the setup, so that nothing disappears while something
  // that relies on it still runs.
  await sandbox.stop();
  await working.stop();
  previews.close();
  await github.stop();
  vi.unstubAllEnvs();
});

/** Opens a project that is already on GitHub. */
async function openProjectOfGitHub() {
  const name = 'Store';
  const { path } = await working.call<{ path: string }>('session.createProjectFolder', name);
  await makeRepository(path);
  await runGit(['remote', 'add', 'origin', 'https://github.com/ada/shop.git'], path);
  const facts = await working.call('getProjectCheckoutRegistration', path, 'import');
  const { checkout, repository, project_origin } = facts;
  const project = { name, checkout, repository, project_origin };
  const created = await working.ask('POST', '/projects', project);
  await working.call('registerProjectPath', path);
  return created as unknown as WorkingApplication['checkout'];
}

/**
 * Submits a prompt and waits until the file has exactly this text. An accepted prompt doesn't mean
 * that the file exists yet, so a missing file or a different text only fails the current attempt.
 */
const work = async (id: string, prompt: string, file: string, text: string) => {
  expect(await working.submit(id, prompt)).toMatchObject({ success: true });
  await eventually(async () => {
    expect(await readFile(join(await working.getChatFolder(id), file), 'utf8')).toBe(text);
  });
};

interface MovedChat {
  id: string;
  projectPath: string;
  request: object;
  /** The ID of the chat's browser workspace on this computer. The workspace stores how to start the preview. */
  workspaceId: string;
}

const START = ['npm', 'run', 'dev'];

async function moveNewChatToCloud(project = working.checkout): Promise<MovedChat> {
  const id = await working.newChat('full_access', undefined, project);
  await work(id, 'write notes.txt: Good day', 'notes.txt', 'Good day\n');
  const projectPath = await working.getChatFolder(id);
  // This file has to travel apart from Git: `moveBack` expects its cloud version on disk, but no
  // `.env` in any commit.
  await writeFile(join(projectPath, '.env'), 'KEY=here');
  const place = { conversationId: id, projectPath };
  const resolve = 'browserWorkspace.resolveForConversation';
  const { workspaceId } = await working.call<{ workspaceId: string }>(resolve, place);
  const config = {
    version: 1,
    cwd: projectPath,
    command: '/usr/bin/env',
    args: START,
    expectedUrl: 'http://127.0.0.1:3000/',
    readinessCheck: { type: 'http' },
  };
  await working.call('browserWorkspace.updatePreviewConfig', { workspaceId, config });

  const { origin_runtime_id } = await working.call('getDeviceIdentity');
  const request = { ...place, localOriginRuntimeId: origin_runtime_id };
  const moved = await working.call('runtimeHandoff.start', request);
  expect(moved.error).toBeUndefined();
  expect(moved).toMatchObject({ success: true, handoff: { phase: 'cloud_queued' } });
  await eventually(async () => {
    // Polling drives the move, because each status request runs one step of the sandbox:
    // `allocating`, `provisioning`, `syncing`, and finally the unpacking that leads to
    // `active_cloud`.
    await working.ask('GET', `/runtime-handoff/${id}/status`);
    expect(sandbox.statusOf(id).phase).toBe('active_cloud');
  });
  // The configuration arrives in a portable form: the absolute folder has become `.`, and
  // `/usr/bin/env` is gone, which leaves `npm run dev`.
  expect(sandbox.previewOf(id)).toMatchObject({ cwdRelative: '.', argv: START });
  // Without this, `moveBack` would find the old local configuration even if the return had
  // restored nothing.
  await working.call('browserWorkspace.deletePreviewConfig', workspaceId);
  return { id, projectPath, request, workspaceId };
}

async function moveBack({ id, projectPath, request, workspaceId }: MovedChat): Promise<void> {
  // Both texts differ from the local ones, so finding them on this computer proves that they came
  // from the sandbox.
  await sandbox.work(id, { 'notes.txt': 'Good night\n', '.env': 'KEY=there' });
  const back = await working.call('runtimeHandoff.resumeLocal', request);
  expect(back.error).toBeUndefined();
  expect(back).toMatchObject({ success: true, projectPath });
  expect(await readFile(join(projectPath, 'notes.txt'), 'utf8')).toBe('Good night\n');
  expect(await readFile(join(projectPath, '.env'), 'utf8')).toBe('KEY=there');
  expect(await working.call('browserWorkspace.getState', workspaceId)).toMatchObject({
    state: { previewConfig: { cwd: projectPath, args: START } },
  });
  await work(id, 'write more.txt: And on', 'more.txt', 'And on\n');
  // `--all` covers the commits of all refs, and the empty format leaves just the file names.
  const names = await runGit(['log', '--all', '--name-only', '--format='], projectPath);
  expect(names).toContain('notes.txt');
  expect(names).not.toContain('.env');
}

/** Checks that the chat is labeled "Running on cloud", and that its "Open preview" button opens the preview. */
async function checkCloudPreview(): Promise<void> {
  const { page } = working;
  // The sandbox reports the preview as unavailable while this is null, so it is set before the
  // chat is opened.
  sandbox.previewUrl = previews.url;
  await page.getByText('write notes.txt: Good day').first().click(WAIT);
  await page.getByText('Running on cloud').waitFor(WAIT);
  await page.getByRole('button', { name: 'Open preview' }).click(WAIT);
  await page.getByRole('tab', { name: previews.url }).waitFor(WAIT);
}

it('chats move to the cloud and back without losing any work', async () => {
  if (isGhInstalled) await moveBack(await moveNewChatToCloud(await openProjectOfGitHub()));
  const isReady = () => runGit(['config', 'vostrel.initialized'], working.project);
  // `git config` fails while the key is missing, which counts as not ready yet.
  await eventually(async () => expect(await isReady()).toBe('true'));
  const movedChat = await moveNewChatToCloud();
  await checkCloudPreview();
  await moveBack(movedChat);
});
