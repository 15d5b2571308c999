import { readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { runGit } from '../base/node/git/patient-git-fixture';
import { CloudSandbox } from './cloud-sandbox/cloud-sandbox';
import { eventually } from './eventually';
import { GitHub, hasGh } from './github/github';
import { WorkingApplication } from './working-application';

let github: GitHub;
let working: WorkingApplication;
let sandbox: CloudSandbox;

beforeEach(async () => {
  vi.stubEnv('GIT_SSL_CAINFO', undefined);
  github = await GitHub.start();
  await github.createRepository('ada/shop');
  const prepare = (project: string) => {
    const home = dirname(project);
    return github.signIn(home, undefined, join(home, 'config'));
  };
  working = await WorkingApplication.start(prepare, github.settings);
  // The sandbox's git finds GitHub as the application's does.
  vi.stubEnv('HOME', working.application.home);
  sandbox = await CloudSandbox.start(working.cloud.address);
}, 120_000);
afterEach(async () => {
  await sandbox.stop();
  await working.stop();
  await github.stop();
  vi.unstubAllEnvs();
});

async function newProject(name: string, prepare = async (_folder: string) => {}) {
  const made = await working.call<{ path: string }>('session.createProjectFolder', name);
  await prepare(made.path);
  const facts = await working.call('getProjectCheckoutRegistration', made.path, 'import');
  const { checkout, repository, project_origin } = facts;
  const project = { name, checkout, repository, project_origin };
  const created = await working.ask('POST', '/projects', project);
  await working.call('registerProjectPath', made.path);
  return created as unknown as WorkingApplication['checkout'];
}

/** Its user has it on GitHub already. */
const fromGitHub = async (folder: string) => {
  await makeRepository(folder);
  await runGit(['remote', 'add', 'origin', 'https://github.com/ada/shop.git'], folder);
};

const work = async (id: string, prompt: string, file: string, text: string) => {
  expect(await working.submit(id, prompt)).toMatchObject({ success: true });
  await eventually(async () => {
    expect(await readFile(join(await working.folderOf(id), file), 'utf8')).toBe(text);
  });
};

/** By the host that keeps the project's code. */
async function travel(project: WorkingApplication['checkout']): Promise<void> {
  const id = await working.newChat('full_access', undefined, project);
  await work(id, 'write notes.txt: Good day', 'notes.txt', 'Good day\n');
  const projectPath = await working.folderOf(id);
  await writeFile(join(projectPath, '.env'), 'KEY=here');

  const { origin_runtime_id } = await working.call('getDeviceIdentity');
  const request = { conversationId: id, projectPath, localOriginRuntimeId: origin_runtime_id };
  const moved = await working.call('runtimeHandoff.start', request);
  expect(moved.error).toBeUndefined();
  expect(moved).toMatchObject({ success: true, handoff: { phase: 'cloud_queued' } });
  await eventually(async () => {
    await working.ask('GET', `/runtime-handoff/${id}/status`);
    expect(sandbox.statusOf(id).phase).toBe('active_cloud');
  });
  await sandbox.work(id, { 'notes.txt': 'Good night\n', '.env': 'KEY=there' });

  const back = await working.call('runtimeHandoff.resumeLocal', request);
  expect(back).toMatchObject({ success: true, projectPath });
  expect(await readFile(join(projectPath, 'notes.txt'), 'utf8')).toBe('Good night\n');
  expect(await readFile(join(projectPath, '.env'), 'utf8')).toBe('KEY=there');
  await work(id, 'write more.txt: And on', 'more.txt', 'And on\n');
  const names = await runGit(['log', '--all', '--name-only', '--format='], projectPath);
  expect(names).toContain('notes.txt');
  expect(names).not.toContain('.env');
}

it('chats go to the cloud and come back with all their work', async () => {
  if (hasGh) await travel(await newProject('Store', fromGitHub));
  await travel(await newProject('Notes'));
}, 240_000);
