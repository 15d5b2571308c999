/*
 * Tests how the application switches between two ways to reach GitHub: the login of the `gh`
 * program and the GitHub App. A simulated GitHub, a test cloud and the application are started
 * once, in this order, because each needs the settings or address of the one before. The test
 * starts with the `gh` login, connects the App, syncs a new project with it, and looks for leaked
 * tokens. Disconnecting has to bring the `gh` login back.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFailed, vi } from 'vitest';
import { TestApplication, TestCloud } from './application-fixture';
import { eventually } from './eventually';
import { connectApp } from './github/connect-app';
import { GitHub, isGhInstalled } from './github/github';
import { callBridge, createCloudClient, signIn } from './signed-in-window';

let github: GitHub;
let cloud: TestCloud;
let application: TestApplication;
let page: Page;

beforeAll(async () => {
  // Removes the variable from this process until unstubAllEnvs, so that a certificate file set on
  // the developer's machine has no influence.
  vi.stubEnv('GIT_SSL_CAINFO', undefined);
  github = await GitHub.start();
  cloud = await TestCloud.start(github.settings);
  application = await TestApplication.start(cloud.address, github.settings);
  await github.signIn(application.home, undefined, join(application.home, 'config'));
  page = await signIn(application, cloud);
});
afterAll(async () => {
  await application.remove();
  await cloud.stop();
  await github.stop();
  vi.unstubAllEnvs();
});

const connection = (member: string, ...args: unknown[]) =>
  callBridge(page, `githubIntegration.${member}`, ...args);

/** Creates a project that is stored on GitHub. */
async function makeProject(name: string) {
  const ask = await createCloudClient(cloud);
  const projectPath = join(application.home, name);
  await mkdir(projectPath);
  await writeFile(join(projectPath, 'notes.txt'), 'Good day');
  const device_id = (await callBridge(page, 'getDeviceIdentity')).device_id;
  const { id } = await ask('POST', '/projects', {
    name,
    project_origin: 'new',
    source_provider: 'github',
    checkout: {
      device_id,
      local_path: projectPath,
      realpath_key: `path:${projectPath}`,
      git_remote_fingerprint: 'none',
      git_root_fingerprint: 'none',
      checkout_kind: 'unknown',
    },
  });
  // Registering is repeated until it succeeds, so callers get a project that is ready to sync.
  await eventually(async () => {
    const registered = await callBridge(page, 'registerProjectPath', projectPath);
    expect(registered).toEqual({ success: true });
  });
  return { projectId: id, projectPath };
}

it.runIf(isGhInstalled)(
  'the application uses the GitHub App after the user has connected it, until it is disconnected',
  async () => {
    onTestFailed(() => console.log(application.output));
    // Waits for the `gh` login to be recognized first. Otherwise the later change to `app`
    // wouldn't prove that connecting made the difference.
    await eventually(async () => {
      expect(await connection('status')).toMatchObject({ status: { selected: 'cli' } });
    });
    expect(await connectApp(application, page, github)).toMatchObject({
      success: true,
      status: { selected: 'app', app: { login: 'ada' }, cli: { login: 'ada' } },
    });

    const project = await makeProject('shop');
    // Syncing takes two calls. The first one returns the files that the user has to decide about,
    // and the second one passes the same names back with the decision to include them.
    const asked = await callBridge<{ ownFiles: string[] }>(page, 'syncGitHubRepo', project);
    const ownFiles = { names: asked.ownFiles, takesAlong: true };
    expect(await callBridge(page, 'syncGitHubRepo', { ...project, ownFiles })).toMatchObject({
      success: true,
      repositoryFullName: 'ada/shop',
      createdCommit: true,
    });
    expect(await github.read('ada/shop', 'show', 'main:notes.txt')).toBe('Good day');
    // Checks that the application called GitHub directly. The `gh` program would have sent this GraphQL request.
    expect(github.requests).not.toContain('POST /graphql');

    const tokens = [...github.tokens].filter(([, { isApps }]) => isApps).map(([token]) => token);
    // Has to come before the searches below. They turn the list into text, which is the token
    // itself only if there is exactly one; two would be joined by a comma and never be found.
    expect(tokens).toHaveLength(1);
    const files = [...(await application.files())].filter(([, text]) => text.includes(`${tokens}`));
    // Compares only the paths, so a failure names the files that contain the token without
    // printing their contents.
    expect(files.map(([path]) => path)).toEqual([]);
    expect(application.output).not.toContain(`${tokens}`);

    expect(await connection('disconnect')).toMatchObject({ status: { selected: 'cli' } });
  },
);
