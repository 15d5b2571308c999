import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it as test, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { removeFolderWithRetries } from '../../../../../base/node/remove-folder-fixture';
import { requestLikeBrowser } from '../../../../../local/cloud/deployments/deployment-fixture';
import {
  startTestService,
  type TestCaller,
  type TestService,
} from '../../../../../local/cloud/test-service';
import { GitHub, isGhInstalled } from '../../../../../tests/github/github';
import type { PullRequestInfo } from '../../contract/pull-requests';
import { createGitHubCommands } from '../custody/github/github-commands';
import { registerGithubSyncRepository } from '../github-sync/register-synced-repository';
import { commitFile, makeRepository, setGitIdentity } from '../project-fixture';
import { createHomeFolderSignedInToGitHub } from '../publishing/github-home-fixture';
import { publishCurrentWorkspace, tryCreatePublishPlan } from './publish-current-workspace';
import type { DeploymentPublisherOptions } from './publisher-options';

const it = test.runIf(isGhInstalled);

let github: GitHub;
let service: TestService;
let owner: TestCaller;
let home: string;
beforeAll(async () => {
  github = await GitHub.start();
  service = await startTestService();
  owner = await service.signIn('host');
  home = await createHomeFolderSignedInToGitHub(github);
  vi.spyOn(console, 'error').mockReturnValue();
});
afterAll(async () => {
  await service.close();
  await github.stop();
  vi.unstubAllEnvs();
  await removeFolderWithRetries(home);
});

it("publishing to GitHub merges the chat's branch into the repository's main branch", async () => {
  const [folder, chat] = [join(home, 'shop'), join(home, 'chat')];
  await mkdir(folder);
  await makeRepository(folder);
  const git = (...args: string[]) => runGit(args, folder);
  await git('worktree', 'add', '-q', '-b', 'idea', chat);
  const { id } = await owner.json<{ id: string }>('POST', '/projects', {
    name: 'Shop',
    source_provider: 'github',
    checkout: {
      device_id: 'desk',
      local_path: folder,
      realpath_key: `path:${folder}`,
      git_remote_fingerprint: 'r',
      git_root_fingerprint: folder,
      checkout_kind: 'primary',
    },
  });
  let findMerged = async (): Promise<PullRequestInfo | null> => null;
  const options: DeploymentPublisherOptions = {
    apiBaseUrl: service.address,
    isProjectRootRegistered: (path) => [folder, chat].includes(path),
    getAccessToken: async () => owner.token,
    getDeviceId: () => 'desk',
    getSourceStorageProvider: async () => 'github',
    openExternal: async () => {},
    registerRepository: (project, repository, assertCurrent) =>
      registerGithubSyncRepository(repository, {
        apiBaseUrl: service.address,
        project,
        assertCurrent,
        getAccessToken: async () => owner.token,
        device: { deviceId: 'desk', originRuntimeId: 'runtime' },
        resolveGithubToken: async () => null,
      }),
    commands: createGitHubCommands({ commandCredential: async () => ({ token: null }) }),
    pullRequests: { findMerged: () => findMerged() },
    getManagedGitConnection: async () => {
      throw new Error('This project is on GitHub.');
    },
  };
  const publish = async (projectPath = chat) => {
    await tryCreatePublishPlan(projectPath, 'main', { ...options, isSent: async () => true });
    return publishCurrentWorkspace({ projectId: id, projectPath }, options);
  };
  const untilLive = async () => {
    for (;;) {
      const { runs } = await owner.json<{ runs: { status: string; cloud_run_uri: string }[] }>(
        'GET',
        `/deployments?project_id=${id}`,
      );
      expect(runs[0]?.status).not.toBe('failed');
      if (runs[0]?.status === 'live') return runs[0].cloud_run_uri;
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
  };

  // Tags with the same names as the branches make these names ambiguous for git commands.
  for (const name of ['idea', 'main']) await git('tag', name);
  await writeFile(join(chat, 'index.html'), 'One');
  expect(await publish()).toMatchObject({ success: true });
  expect((await requestLikeBrowser(await untilLive())).text).toBe('One');
  expect(await github.read('ada/shop', 'for-each-ref', '--format=%(refname:short)')).toBe(
    'idea\nmain',
  );
  expect(await github.read('ada/shop', 'show', 'main:index.html')).toBe('One');
  expect(await readFile(join(folder, 'index.html'), 'utf8')).toBe('One');
  await git('tag', '-d', 'idea', 'main');

  expect(await owner.json('GET', `/projects/${id}`)).toMatchObject({
    repository_full_name: 'ada/shop',
  });

  // An unpushed commit on the main branch, which publishing from the chat must not push.
  await commitFile(folder, 'draft.txt', 'Not yet');
  await writeFile(join(chat, 'index.html'), 'Two');
  expect(await publish()).toMatchObject({ code: 'DEPLOYMENT_BRANCH_AHEAD' });
  expect(await github.read('ada/shop', 'show', 'main:index.html')).toBe('One');
  await git('push', '-q', 'origin', 'main');
  expect(await publish()).toMatchObject({ success: true });
  expect((await requestLikeBrowser(await untilLive())).text).toBe('Two');

  // Simulates a user who isn't signed in to `gh`, so that pull requests can't be listed.
  findMerged = async () => {
    throw new Error('Run gh auth login, then try again.');
  };
  await commitFile(chat, 'new.txt', 'new');
  expect(await publish()).toMatchObject({ success: true });
  await commitFile(chat, 'old.txt', 'old');
  const proposed = await runGit(['rev-parse', 'HEAD'], chat);
  await git('push', '-q', 'origin', `${proposed}:refs/pull/1/head`);
  await setGitIdentity(folder);
  await git('merge', '-q', '--squash', 'idea');
  await git('commit', '-qm', 'Idea (#1)');
  await git('rm', '-q', 'old.txt');
  await git('commit', '-qm', 'Clean up');
  await git('push', '-q', 'origin', 'main');
  await writeFile(join(chat, 'index.html'), 'Three');
  expect(await publish()).toMatchObject({
    code: 'GITHUB_PULL_REQUESTS_UNKNOWN',
    error: expect.stringContaining('gh auth login'),
  });
  const files = () => github.read('ada/shop', 'ls-tree', '--name-only', 'main');
  expect(await files()).not.toContain('old.txt');
  findMerged = async () => ({
    number: 1,
    url: 'https://github.com/ada/shop/pull/1',
    state: 'MERGED',
    headSha: proposed,
    headSync: 'unknown',
  });
  expect(await publish()).toMatchObject({ success: true });
  expect(await github.read('ada/shop', 'show', 'main:index.html')).toBe('Three');
  expect(await files()).not.toContain('old.txt');
});
