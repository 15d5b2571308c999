/*
 * Runs whole publishes to GitHub through the public functions, with real git repositories, a test
 * deployment service and the `GitHub` test helper. The service, the helper, the signed-in caller
 * and the home folder are shared, so each test opens a project under its own name. `openProject`
 * builds the folder, a chat worktree and the project record, and returns functions that preview
 * and publish it. The tests then compare the responses with what ended up on GitHub.
 */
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
import { createGitHubCommands } from '../custody/github/github-commands';
import { registerGithubSyncRepository } from '../github-sync/register-synced-repository';
import { commitFile, makeRepository, setGitIdentity } from '../project-fixture';
import { createHomeFolderSignedInToGitHub } from '../publishing/github-home-fixture';
import { publishCurrentWorkspace, tryCreatePublishPlan } from './publish-current-workspace';
import type { DeploymentPublisherOptions } from './publisher-options';

/**
 * Without the `gh` command line tool on the computer, these tests are skipped instead of failing.
 */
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
  // `publishCurrentWorkspace` logs the errors it catches, and several publishes below are meant to
  // fail. Mocking this keeps the expected errors out of the test output.
  vi.spyOn(console, 'error').mockReturnValue();
});
afterAll(async () => {
  await service.close();
  await github.stop();
  vi.unstubAllEnvs();
  await removeFolderWithRetries(home);
});

/** Creates a project, and a chat with its worktree. The chat starts on the branch that is checked out. */
async function openProject(name: string, prepare?: (folder: string) => Promise<void>) {
  // For 'shop', the worktree is `shop-vostrel-worktrees/idea`, next to the project folder and not
  // inside it, so it doesn't show up there as untracked files.
  const [folder, chat] = [join(home, name), join(`${home}/${name}-vostrel-worktrees`, 'idea')];
  await mkdir(folder);
  await makeRepository(folder);
  // Has to run before the worktree is added: `idea` starts at whatever is checked out by then,
  // which is `trunk` or `develop` in the tests that switch branches here.
  await prepare?.(folder);
  const git = (...args: string[]) => runGit(args, folder);
  await git('worktree', 'add', '-q', '-b', 'idea', chat);
  const { id } = await owner.json<{ id: string }>('POST', '/projects', {
    name,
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
  const options: DeploymentPublisherOptions = {
    apiBaseUrl: service.address,
    // Receives the path after `realpath`, so the comparison works as long as the home folder's
    // path contains no symbolic links.
    isProjectRootRegistered: (path) => [folder, chat].includes(path),
    getAccessToken: async () => owner.token,
    getDeviceId: () => 'desk',
    getSourceStorageProvider: async () => 'github',
    openExternal: async () => {},
    // Registers the repository with the test service instead of doing nothing, so that the first
    // test can read the saved name back from the project.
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
    pullRequests: { findMerged: async () => null },
    // Makes a publish fail if it ever asks for a connection to Vostrel's own Git host, which a
    // GitHub project has no use for.
    getManagedGitConnection: async () => {
      throw new Error('This project is on GitHub.');
    },
  };
  // `options` is the object that each later publish reads, so a test can replace
  // `pullRequests.findMerged` between two publishes.
  return {
    id,
    folder,
    chat,
    git,
    options,
    createPlan: (projectPath = chat, baseBranch = 'main') =>
      tryCreatePublishPlan(projectPath, baseBranch, { ...options, isSent: async () => true }),
    publish: (projectPath = chat) =>
      publishCurrentWorkspace({ projectId: id, projectPath }, options),
  };
}

// One long scenario in which each publish builds on the repository state left by the previous one,
// so the steps can't be reordered. It covers a first publish, a local main branch that is ahead,
// and a squash-merged pull request.
it("publishing to GitHub merges the chat's branch into the repository's main branch", async () => {
  const {
    id,
    folder,
    chat,
    git,
    options,
    createPlan,
    publish: publishChat,
  } = await openProject('shop');
  // Asks for the preview first, each time. It is expected to name `main` even where the publish
  // that follows is refused.
  const publish = async () => {
    expect(await createPlan()).toMatchObject({ mergesInto: 'main' });
    return publishChat();
  };
  // Polls every 20 ms without a limit of its own, so a run that gets stuck ends with the test's
  // timeout. A failed run stops it at once. It looks at the first run in the list, which must be
  // the latest one for the second call to see 'Two'.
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
  // Both branches are there because the chat's branch is pushed before it is merged. The exact
  // match also shows that the two local tags weren't pushed.
  expect(await github.read('ada/shop', 'for-each-ref', '--format=%(refname:short)')).toBe(
    'idea\nmain',
  );
  expect(await github.read('ada/shop', 'show', 'main:index.html')).toBe('One');
  // The file was written in the chat's worktree alone, so this content shows that publishing also
  // updated the project folder.
  expect(await readFile(join(folder, 'index.html'), 'utf8')).toBe('One');
  // The plain `push`, `merge` and similar commands below use these names, which must be
  // unambiguous again.
  await git('tag', '-d', 'idea', 'main');

  expect(await owner.json('GET', `/projects/${id}`)).toMatchObject({
    repository_full_name: 'ada/shop',
  });

  // An unpushed commit on the main branch, which publishing from the chat must not push.
  await commitFile(folder, 'draft.txt', 'Not yet');
  await writeFile(join(chat, 'index.html'), 'Two');
  expect(await publish()).toMatchObject({ code: 'DEPLOYMENT_BRANCH_AHEAD' });
  // With the draft commit on GitHub, the local main branch is no longer ahead because of it. The
  // next refusal must therefore come from the merge made below.
  await git('push', '-q', 'origin', 'main');
  // A merge of the chat's work, to which the user has added a file.
  await setGitIdentity(folder);
  // Leaving the merge uncommitted lets `payroll.txt` become part of the merge commit itself. A
  // check that skipped merge commits would miss the file.
  await git('merge', '-q', '--no-commit', 'idea');
  await writeFile(join(folder, 'payroll.txt'), 'Private');
  await git('add', '.');
  await git('commit', '-qm', 'Try the idea');
  expect(await publish()).toMatchObject({ code: 'DEPLOYMENT_BRANCH_AHEAD' });
  expect(await github.read('ada/shop', 'show', 'main:index.html')).toBe('One');
  // `HEAD^` is the first parent, which is main before the merge. The reset removes both the merge
  // and `payroll.txt`, so the next publish can succeed.
  await git('reset', '-q', '--hard', 'HEAD^');
  expect(await publish()).toMatchObject({ success: true });
  expect((await requestLikeBrowser(await untilLive())).text).toBe('Two');

  // Simulates a user who isn't signed in to `gh`, so that pull requests can't be listed.
  options.pullRequests.findMerged = async () => {
    throw new Error('Run gh auth login, then try again.');
  };
  await commitFile(chat, 'new.txt', 'new');
  // The failing lookup doesn't matter yet: none of the unmerged commits belongs to a pull request,
  // so publishing goes ahead.
  expect(await publish()).toMatchObject({ success: true });
  await commitFile(chat, 'old.txt', 'old');
  const proposed = await runGit(['rev-parse', 'HEAD'], chat);
  // GitHub keeps the head of pull request 1 under this ref. Pushing it by hand leaves the trace
  // that git can find without listing pull requests.
  await git('push', '-q', 'origin', `${proposed}:refs/pull/1/head`);
  await setGitIdentity(folder);
  // A squash merge creates a commit that doesn't have `idea` as a parent, so git's history doesn't
  // show that the branch was merged. The commits after it delete `old.txt` on main.
  await git('merge', '-q', '--squash', 'idea');
  await git('commit', '-qm', 'Idea (#1)');
  await git('rm', '-q', 'old.txt');
  await git('commit', '-qm', 'Clean up');
  await git('push', '-q', 'origin', 'main');
  await writeFile(join(chat, 'index.html'), 'Three');
  // An ordinary merge would bring `old.txt` back: the common ancestor and main both lack it, while
  // `idea` has it, so git would count it as an addition. With a pull request in sight and no way
  // to check it, publishing has to stop.
  expect(await publish()).toMatchObject({
    code: 'GITHUB_PULL_REQUESTS_UNKNOWN',
    error: expect.stringContaining('gh auth login'),
  });
  const files = () => github.read('ada/shop', 'ls-tree', '--name-only', 'main');
  expect(await files()).not.toContain('old.txt');
  // Now the lookup names the commit that was merged. Work up to it counts as merged, so 'Three'
  // reaches main while `old.txt` stays deleted.
  options.pullRequests.findMerged = async () => ({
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

it('publishing to GitHub creates no main branch there if the repository only has other branches', async () => {
  await github.createRepository('ada/atlas');
  const { folder, git, chat, createPlan, publish } = await openProject('atlas', async (folder) => {
    const run = (...args: string[]) => runGit(args, folder);
    await run('remote', 'add', 'origin', 'https://github.com/ada/atlas.git');
    // `trunk` is the branch checked out when the worktree is added, and the only one pushed, so
    // GitHub has no main branch even though the local repository does.
    await run('switch', '-qc', 'trunk');
    await run('push', '-q', 'origin', 'trunk');
  });
  const listBranches = () => github.read('ada/atlas', 'for-each-ref', '--format=%(refname:short)');
  await git('switch', '-q', 'main');
  // This commit exists on the local main branch alone. Creating main on GitHub from that branch
  // would reveal it.
  await commitFile(folder, 'private.txt', 'Not for others');
  await writeFile(join(chat, 'index.html'), 'One');

  // GitHub's default branch doesn't exist, so that git can't tell which branches the repository has.
  expect(await publish()).toMatchObject({ code: 'DEPLOYMENT_BRANCH_MISSING' });
  // `idea` is there although publishing failed, because the chat's branch is pushed before the
  // deployed branch is looked up.
  expect(await listBranches()).toBe('idea\ntrunk');

  // From here on `HEAD` resolves to `trunk`, so git gets an answer from the remote. That rules out
  // the fallback to local branches, and the preview reports the missing branch too.
  await github.read('ada/atlas', 'symbolic-ref', 'HEAD', 'refs/heads/trunk');
  expect(await createPlan()).toMatchObject({ code: 'DEPLOYMENT_BRANCH_MISSING' });
  expect(await publish()).toMatchObject({ code: 'DEPLOYMENT_BRANCH_MISSING' });
  expect(await listBranches()).toBe('idea\ntrunk');
});

it('before publishing to GitHub, the user sees that unreleased commits would be merged into the main branch', async () => {
  await github.createRepository('ada/releases');
  const { folder, chat, git, createPlan, publish } = await openProject(
    'releases',
    async (project) => {
      const run = (...args: string[]) => runGit(args, project);
      await run('remote', 'add', 'origin', 'https://github.com/ada/releases.git');
      // Main is pushed before `develop` gets its extra commit, which leaves GitHub's main exactly
      // one commit behind.
      await run('push', '-q', 'origin', 'main');
      await run('switch', '-qc', 'develop');
      await commitFile(project, 'unreleased.txt', 'Soon');
      await run('push', '-q', 'origin', 'develop');
      await github.read('ada/releases', 'symbolic-ref', 'HEAD', 'refs/heads/develop');
      // Records the new default branch locally as well, so that both GitHub and `origin/HEAD`
      // point to `develop`.
      await run('remote', 'set-head', 'origin', 'develop');
    },
  );
  for (const place of [chat, folder]) await writeFile(join(place, 'index.html'), 'One');
  // `develop` has one commit that GitHub's main lacks, hence the count of 1. Its subject is the
  // file name passed to `commitFile`.
  const plan = {
    success: true,
    mergesInto: 'main',
    takesAlong: { branch: 'develop', subjects: ['unreleased.txt'], count: 1 },
  };
  expect(await createPlan(chat, 'develop')).toMatchObject(plan);
  expect(await createPlan(folder, 'develop')).toMatchObject(plan);
  // The commits are still unreleased if only the local main branch has them.
  await git('branch', '-f', 'main', 'develop');
  expect(await createPlan(chat, 'develop')).toMatchObject(plan);

  expect(await publish()).toMatchObject({ success: true });
  const files = await github.read('ada/releases', 'ls-tree', '--name-only', 'main');
  // `unreleased.txt` arrives together with the chat's own `index.html`, just as the preview
  // announced.
  expect(files).toBe('index.html\nreadme.md\nunreleased.txt');
});

it("publishing to GitHub uses git's author for merges, even if GitHub can't be asked who the user is", async () => {
  const { folder, chat, git, createPlan, publish } = await openProject('signed');
  await setGitIdentity(folder);
  await writeFile(join(chat, 'index.html'), 'One');
  expect(await createPlan()).toMatchObject({ success: true });
  expect(await publish()).toMatchObject({ success: true });
  await git('pull', '-q', 'origin', 'main');
  // Moves main on GitHub past the chat's branch, so the next publish can't fast-forward and has to
  // create a merge commit, whose author is what this test is about.
  await commitFile(folder, 'news.txt', 'New');
  await git('push', '-q', 'origin', 'main');
  await writeFile(join(chat, 'index.html'), 'Two');
  // Refuses just the request that asks who the user is; `undefined` leaves other requests to the
  // helper's usual handling. The helper is shared, so the hook is reset in `finally`.
  github.onRequest = (request) =>
    request === 'GET /user' ? new Response('{}', { status: 401 }) : undefined;
  try {
    expect(await publish()).toMatchObject({ success: true });
  } finally {
    github.onRequest = () => undefined;
  }
  // `%p` prints the abbreviated parent hashes. Two words before the name therefore prove that the
  // last commit is a merge with two parents.
  const author = ['log', '-1', '--format=%p %an <%ae>', 'main'];
  expect(await github.read('ada/signed', ...author)).toMatch(/^\w+ \w+ Ada <ada@example.com>$/);
});
