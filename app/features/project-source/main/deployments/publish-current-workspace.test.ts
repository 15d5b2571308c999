/*
 * Publishes workspaces end to end, with real git repositories and a local test service, and checks
 * the outcome in the live page, the project folder and the git refs. openProject creates and
 * registers a fresh project for each test and returns helpers around one mutable options object.
 * Tests replace members of that object to simulate cancellations, interruptions, other devices and
 * other users, and put the originals back where later steps need them. The service and the
 * signed-in owner are shared by the whole suite, so tests stay apart only by their projects and
 * temporary folders.
 */
import { existsSync } from 'node:fs';
import { appendFile, cp, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { ToolRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { PublishCurrentWorkspaceResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/publishing';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { requestLikeBrowser } from '../../../../../local/cloud/deployments/deployment-fixture';
import { addTestProjectMember } from '../../../../../local/cloud/git-host/git-host-fixture';
import {
  startTestService,
  type TestCaller,
  type TestService,
} from '../../../../../local/cloud/test-service';
import { pushBaseBranch } from '../custody/push-base-branch';
import { createTemporaryFolder, makeRepository, setGitIdentity } from '../project-fixture';
import { connectToVostrelGit } from '../publishing/connect-to-vostrel-git';
import { copyCheckoutState } from '../workspace/worktrees/copy-checkout-state';
import { DeploymentToolAdapter } from './deployment-tool';
import { publishCurrentWorkspace, tryCreatePublishPlan } from './publish-current-workspace';
import type { DeploymentPublisherOptions } from './publisher-options';

let service: TestService;
let owner: TestCaller;
/**
 * Clean-up functions of the temporary folders. They run one after another at the end, once the
 * service has closed.
 */
const ends: (() => Promise<void>)[] = [];

beforeAll(async () => {
  service = await startTestService();
  owner = await service.signIn('host');
  // Removes the variable for the whole suite, because git would prefer an inherited value to a
  // certificate file named in its configuration.
  vi.stubEnv('GIT_SSL_CAINFO', undefined);
  vi.spyOn(console, 'error').mockReturnValue();
});
// Clears only the recorded calls. The silent console.error stays in place for the next test.
afterEach(() => vi.clearAllMocks());
afterAll(async () => {
  await service.close();
  for (const end of ends) await end();
  vi.unstubAllEnvs();
});

/** Creates a project that isn't on GitHub. Call `openChat` of the result to create a chat with its worktree. */
async function openProject(trunk = 'main') {
  const home = await createTemporaryFolder((end) => ends.push(end));
  // The chat folder is only a path at this point. It comes into being with openChat, so a test can
  // change the project folder first.
  const [folder, chat] = [join(home, 'shop'), join(home, 'chat')];
  await mkdir(folder);
  await makeRepository(folder);
  await setGitIdentity(folder);
  const git = (...args: string[]) => runGit(args, folder);
  // Renames whatever branch makeRepository has checked out, so the result doesn't depend on git's
  // default branch name.
  await git('branch', '-m', trunk);
  await writeFile(join(folder, 'index.html'), 'One');
  await git('add', '.');
  await git('commit', '-qm', 'First page');
  // The device ID must equal the one that getDeviceId returns below. With another ID, publishing
  // ends with PROJECT_LOOKUP_FAILED, as a later test shows.
  const { id } = await owner.json<{ id: string }>('POST', '/projects', {
    name: 'Shop',
    project_origin: 'imported',
    checkout: {
      device_id: 'desk',
      local_path: folder,
      realpath_key: `path:${folder}`,
      git_remote_fingerprint: 'r',
      git_root_fingerprint: folder,
      checkout_kind: 'primary',
    },
  });
  const { push_base_url, certificate } = await owner.json<Record<string, string>>(
    'GET',
    '/forge/custody',
  );
  // The connection passes the certificate as a path, so the text from the service has to be in a
  // file first.
  const trusted = join(home, 'certificate.pem');
  await writeFile(trusted, certificate ?? '');

  // The publish helper passes this same object each time, so a member that a test replaces takes
  // effect with the next call.
  const options: DeploymentPublisherOptions = {
    apiBaseUrl: service.address,
    isProjectRootRegistered: (path) => [folder, chat].includes(path),
    getAccessToken: async () => owner.token,
    getDeviceId: () => 'desk',
    getSourceStorageProvider: async () => 'vostrel',
    openExternal: async () => {},
    registerRepository: async () => {},
    pullRequests: { findMerged: async () => null },
    commands: {
      githubCommandEnvironment: async () => process.env,
      githubGitCommandEnvironment: async () => process.env,
    },
    // Requests a token with write access on each call, and always as the owner, even if a test
    // changes getAccessToken.
    async getManagedGitConnection() {
      const asked = { project_id: id, scope: 'write' };
      const { token } = await owner.json<{ token: string }>('POST', '/forge/tokens', asked);
      // The repository's parent folder is named after the characters at index 5 and 6 of the
      // project ID: for 0123456789 that would be 56. The leading exclamation mark makes git run
      // the credential helper as a shell command, here a function that prints the user name and
      // the token.
      return {
        remoteUrl: `${push_base_url}/${id.slice(5, 7)}/${id}.git`,
        credentialHelper: `!f() { echo username=x-access-token; echo password=${token}; }; f`,
        certificate: trusted,
      };
    },
  };
  return {
    id,
    folder,
    chat,
    git,
    options,
    /** Creates the worktree that a chat gets with its first change. */
    async openChat() {
      // Without a checkout the worktree starts with no files, and copyCheckoutState then fills it
      // from the project folder, including changes that aren't committed. The branch idea starts
      // at the commit that the folder has checked out.
      await git('worktree', 'add', '-q', '--no-checkout', '-b', 'idea', chat);
      await copyCheckoutState(folder, chat);
    },
    publish: (projectPath: string, signal?: AbortSignal) =>
      publishCurrentWorkspace({ projectId: id, projectPath }, options, signal),
    async livePage(): Promise<string> {
      // Asks again every 20 ms and looks only at the first run, so it relies on the service
      // listing the newest run first. A failed run throws at once with its details. A run that
      // never finishes is ended only by the time limit of the test.
      for (;;) {
        const { runs } = await owner.json<{ runs: { status: string; cloud_run_uri: string }[] }>(
          'GET',
          `/deployments?project_id=${id}`,
        );
        if (runs[0]?.status === 'live')
          return (await requestLikeBrowser(runs[0].cloud_run_uri)).text;
        if (runs[0]?.status === 'failed') throw new Error(JSON.stringify(runs[0]));
        await new Promise((resolve) => setTimeout(resolve, 20));
      }
    },
  };
}

it("publishing a chat's changes also updates the project folder", async () => {
  const shop = await openProject();
  // Simulates a change that the user makes before the chat begins. The chat's worktree gets a copy of it.
  await writeFile(join(shop.folder, 'index.html'), 'One and a half');
  await shop.openChat();
  await writeFile(join(shop.chat, 'index.html'), 'Two');
  // An untracked file that publishing must leave out. It has to appear in the notice and be absent
  // from main below.
  await writeFile(join(shop.chat, '.env'), 'KEY=secret');

  const published = await shop.publish(shop.chat);
  // The notice has two parts. The folder's uncommitted “One and a half” gave way to “Two”, so it
  // names a commit, shortened to ten characters, from which the old text can be restored. The
  // second part reports the file that was left out.
  expect(published).toEqual({
    success: true,
    runId: expect.stringMatching(/^dep_/),
    deployment: expect.objectContaining({ status: 'queued' }),
    notice: expect.stringMatching(
      /^The merge replaced your uncommitted changes in index\.html\. Run git restore --source=\w{10} index\.html to restore them\. “\.env” was left out because it may contain secrets\. To commit such a file yourself, use git add -f\.$/,
    ),
  });
  expect(await shop.livePage()).toBe('Two');
  expect(await readFile(join(shop.folder, 'index.html'), 'utf8')).toBe('Two');
  expect(await shop.git('ls-tree', '--name-only', 'main')).toBe('index.html\nreadme.md');

  // Now main gains a commit that the chat's branch lacks, so the second publication can't be a
  // mere fast-forward. Both about.html and the chat's new text have to survive.
  await writeFile(join(shop.folder, 'about.html'), 'About');
  await shop.git('add', '.');
  await shop.git('commit', '-qm', 'Say who we are');
  await writeFile(join(shop.chat, 'index.html'), 'Three');
  expect(await shop.publish(shop.chat)).toMatchObject({ success: true });
  expect(await shop.livePage()).toBe('Three');
  expect(await readFile(join(shop.folder, 'index.html'), 'utf8')).toBe('Three');
  expect(await shop.git('status', '--porcelain')).toBe('');
  expect(await shop.git('ls-tree', '--name-only', 'HEAD')).toContain('about.html');
});

it('publishing from several computers at the same time merges all changes', async () => {
  const shop = await openProject();
  // This first publication puts main on the server before the copies are made, so all the
  // computers start from the same published commit.
  expect(await shop.publish(shop.folder)).toMatchObject({ success: true });
  const home = await createTemporaryFolder((end) => ends.push(end));
  const publishFrom = async (device_id: string) => {
    const folder = join(home, device_id);
    // The copy includes the .git folder. Each computer therefore has its own refs and learns of
    // the others' pushes only through the server.
    await cp(shop.folder, folder, { recursive: true });
    await writeFile(join(folder, `${device_id}.html`), 'Here');
    await owner.json('POST', `/chat/conversations/project-checkouts/${shop.id}`, {
      checkout: {
        device_id,
        local_path: folder,
        realpath_key: `path:${folder}`,
        git_remote_fingerprint: 'r',
        git_root_fingerprint: folder,
        checkout_kind: 'primary',
      },
    });
    const options = {
      ...shop.options,
      getDeviceId: () => device_id,
      isProjectRootRegistered: () => true,
    };
    // Returns a function instead of publishing right away, so that all copies are ready and
    // registered before the first publication starts.
    return () => publishCurrentWorkspace({ projectId: shop.id, projectPath: folder }, options);
  };
  const computers = await Promise.all(['attic', 'cellar', 'den'].map(publishFrom));
  // All three begin at the same commit. Once one push has arrived, another is accepted only if its
  // commit contains the first, so the later ones have to merge the new state before they can
  // succeed.
  for (const answer of await Promise.all(computers.map((publish) => publish()))) {
    expect(answer).toMatchObject({ success: true });
  }
  // The original folder has none of the three new files yet. Publishing from it again brings the
  // merged result into its own main branch.
  expect(await shop.publish(shop.folder)).toMatchObject({ success: true });
  const files = 'attic.html\ncellar.html\nden.html\nindex.html\nreadme.md';
  expect(await shop.git('ls-tree', '--name-only', 'main')).toBe(files);
});

it.each(['publish', 'pull request'])(
  'the first push of a project succeeds even if another computer creates the main branch at the same time (action: %s)',
  async (step) => {
    const shop = await openProject();
    await shop.openChat();
    await writeFile(join(shop.chat, 'index.html'), 'Two');
    // Connects the repository without publishing, because main must not exist on the server yet.
    const { remote } = await connectToVostrelGit(
      shop.folder,
      await shop.options.getManagedGitConnection(shop.id, shop.folder, () => true),
    );
    // Uploads the commit under another branch name. The hook can then point main to it, as its
    // objects are already on the server.
    await shop.git('push', '-q', remote, 'main:begun');
    // Installs a hook that creates the main branch on the server while git is already pushing to it.
    const hook = join(service.dataFolder, 'repositories/hooks/pre-receive');
    // The script deletes itself first, so it interferes with one push only and a retry gets
    // through. Git refuses to update refs while GIT_QUARANTINE_PATH is set, as it is in a
    // pre-receive hook, hence the unset. The pushing side still believes that main doesn't exist,
    // which is the race to be tested.
    const script = `rm "$0"; unset GIT_QUARANTINE_PATH; git update-ref refs/heads/main refs/heads/begun`;
    // Git runs a hook only if the file is executable.
    await writeFile(hook, `#!/bin/sh\n${script}\n`, { mode: 0o700 });
    if (step === 'publish') {
      expect(await shop.publish(shop.chat)).toMatchObject({ success: true });
      expect(await shop.livePage()).toBe('Two');
    } else {
      const url = await shop.git('remote', 'get-url', remote);
      const checkout = { root: shop.folder, remote: { name: remote, url } };
      expect(await pushBaseBranch(checkout, 'main')).toBe(true);
    }
    // The hook removes itself when it runs, so its absence proves that the race really took place.
    expect(existsSync(hook)).toBe(false);
  },
);

it('publishing changes nothing in the project folder if there is a conflict', async () => {
  const shop = await openProject();
  await shop.openChat();
  // Both sides replace the same line: “One” becomes “Mine” on main and “Yours” in the chat, so git
  // can't merge them by itself.
  await writeFile(join(shop.folder, 'index.html'), 'Mine');
  await shop.git('commit', '-qam', 'Mine');
  // An uncommitted edit in a file outside the conflict, which has to be there unchanged
  // afterwards.
  await appendFile(join(shop.folder, 'readme.md'), 'open');
  const before = await shop.git('rev-parse', 'HEAD');
  await writeFile(join(shop.chat, 'index.html'), 'Yours');
  expect(await shop.publish(shop.chat)).toEqual({
    success: false,
    code: 'WORKTREE_MERGE_CONFLICT',
    error:
      'The current worktree conflicts with main. The automatic merge was aborted and no deployment was started. Merge main into its branch, then publish again.',
  });
  expect(await shop.git('rev-parse', 'HEAD')).toBe(before);
  // Git's own line begins with a space, which marks the edit as not staged. It is missing here
  // because the fixture returns trimmed output.
  expect(await shop.git('status', '--porcelain')).toBe('M readme.md');
  // No worktree for a merge may be left behind either.
  expect(await shop.git('worktree', 'list', '--porcelain')).not.toContain('merge-');
});

it('publishing fails before it commits, merges or pushes anything if the project contains no app to publish', async () => {
  const shop = await openProject();
  // The package has neither a start nor a build script, and index.html is removed as well, so
  // nothing remains that could be served.
  const library = JSON.stringify({ name: 'shop', scripts: { test: 'node --test' } });
  await writeFile(join(shop.folder, 'package.json'), library);
  await shop.git('rm', '-q', 'index.html');
  await shop.git('add', '.');
  await shop.git('commit', '-qm', 'Make a library of it');
  // Publishing would commit this draft if it got that far. At the end it must still be untracked.
  await writeFile(join(shop.folder, 'draft.md'), 'Not yet');
  // The project's only app is in the folder `dist`, which git ignores. Ignored files aren't published.
  await writeFile(join(shop.folder, '.git/info/exclude'), 'dist\n');
  await mkdir(join(shop.folder, 'dist'));
  await writeFile(join(shop.folder, 'dist/index.html'), 'Old');
  // The settings are compared as well as the refs, because connecting a remote would change the
  // configuration even if nothing were pushed.
  const before = [await shop.git('for-each-ref'), await shop.git('config', '--list')];
  const outlook = (place: string) =>
    tryCreatePublishPlan(place, null, { ...shop.options, isSent: async () => false });
  // The plan and the publication must give the same refusal, so the user can learn of it before
  // starting.
  const refusal = { success: false, code: 'NO_APP', error: expect.stringContaining('"start"') };
  expect(await outlook(shop.folder)).toEqual(refusal);
  expect(await shop.publish(shop.folder)).toEqual(refusal);
  expect([await shop.git('for-each-ref'), await shop.git('config', '--list')]).toEqual(before);
  expect(await shop.git('status', '--porcelain')).toBe('?? draft.md');

  await shop.openChat();
  // A build script is enough for the plan to succeed, although isApp stays false. The new .env
  // must not be counted: two names are expected, not three.
  await writeFile(join(shop.folder, 'package.json'), JSON.stringify({ scripts: { build: 'x' } }));
  await writeFile(join(shop.folder, '.env'), 'KEY=secret');
  expect(await outlook(shop.folder)).toEqual({
    success: true,
    isApp: false,
    changes: { names: ['package.json', 'draft.md'], count: 2 },
    isSent: false,
    mergesInto: null,
    takesAlong: null,
  });
  // Commits only the tracked package.json; draft.md stays untracked.
  await shop.git('commit', '-qam', 'Build it');
  // The chat's own package.json still has no build script. The plan succeeds because main, into
  // which the chat would be merged, now has one. A refusal has no isApp member and wouldn't match.
  expect(await outlook(shop.chat)).toMatchObject({ isApp: false });
});

it('before publishing, the user sees which of their own files and commits would be included', async () => {
  const shop = await openProject();
  await shop.git('switch', '-qc', 'spike');
  await writeFile(join(shop.folder, 'cart.html'), 'Cart');
  await shop.git('add', '.');
  await shop.git('commit', '-qm', 'Try a cart');
  await shop.git('switch', '-q', 'main');
  await shop.git('commit', '-q', '--allow-empty', '-m', 'News');
  await shop.git('switch', '-q', 'spike');
  // Stops before the merge commit so that prices.html becomes part of it. The merge then carries a
  // change of its own and has to be listed, whereas “News” is already on main and must not be.
  await shop.git('merge', '-q', '--no-commit', 'main');
  await writeFile(join(shop.folder, 'prices.html'), 'Prices');
  await shop.git('add', '.');
  await shop.git('commit', '-qm', 'Merge and set prices');
  // These two files are never committed in the project folder. The chat receives them as copies
  // and doesn't touch them, unlike a.html, which it creates itself.
  await writeFile(join(shop.folder, 'todo.txt'), 'private');
  await mkdir(join(shop.folder, 'notes'));
  await writeFile(join(shop.folder, 'notes/ideas.txt'), 'private');
  const chat = join(`${shop.folder}-vostrel-worktrees`, 'idea');
  await shop.git('worktree', 'add', '-q', '--no-checkout', '-b', 'idea', chat);
  await copyCheckoutState(shop.folder, chat);
  await writeFile(join(chat, 'a.html'), 'New');
  const options = { isProjectRootRegistered: () => true, isSent: async () => false };
  // The chat's branch starts at spike, so publishing it would also bring spike's two commits into
  // main.
  expect(await tryCreatePublishPlan(chat, 'spike', options)).toMatchObject({
    changes: { names: ['todo.txt', 'notes/ideas.txt', 'a.html'], count: 3 },
    mergesInto: 'main',
    takesAlong: {
      branch: 'spike',
      subjects: ['Merge and set prices', 'Try a cart'],
      count: 2,
    },
  });

  await shop.git('remote', 'add', 'origin', 'https://git.example/shop.git');
  const publish = vi.fn(() => Promise.reject(new Error('Not asked.')));
  const getConversation = async () => ({ id: 'c', project_id: shop.id });
  const agent = new DeploymentToolAdapter({
    getConversation,
    publish,
    isSentToGitHub: async () => false,
  });
  const params: ToolRequest['params'] = {
    $case: 'publishCurrentWorkspace',
    publishCurrentWorkspace: {},
  };
  const { signal } = new AbortController();
  const context = { projectPath: chat, conversationId: 'c', signal } as never;
  expect(await agent.execute({ toolCallId: 't', params } as never, context)).toMatchObject({
    outcome: {
      publishCurrentWorkspace: {
        success: false,
        errorMessage: expect.stringContaining("hasn't changed: notes/ideas.txt, todo.txt."),
      },
    },
  });
  expect(publish).not.toHaveBeenCalled();

  // Gives origin a real repository, so that the fetch can create remote-tracking branches.
  await runGit(['clone', '-q', '--bare', shop.folder, `${shop.folder}.git`], shop.folder);
  await shop.git('remote', 'set-url', 'origin', `${shop.folder}.git`);
  await shop.git('fetch', '-q');
  await runGit(['add', '--all'], chat);
  await runGit(['commit', '-qm', 'All'], chat);
  const sending = { ...options, isSent: async () => true };
  // The copied files are now inside the chat's own commit. That commit is therefore listed too,
  // with the names of the user's files in it, and the count rises from two to three.
  expect(await tryCreatePublishPlan(chat, 'spike', sending)).toMatchObject({
    isSent: true,
    takesAlong: {
      branch: 'spike',
      subjects: [
        'All (with your changes to notes/ideas.txt, todo.txt)',
        'Merge and set prices',
        'Try a cart',
      ],
      count: 3,
    },
  });

  // The names run from 10.html to 29.html. Two digits throughout make alphabetical order equal to
  // the order of creation. The array must match in full, so the plan may not shorten a list of
  // twenty.
  const names = Array.from({ length: 20 }, (_, place) => `${place + 10}.html`);
  for (const name of names) await writeFile(join(chat, name), 'New');
  expect(await tryCreatePublishPlan(chat, 'spike', sending)).toMatchObject({ changes: { names } });
});

it('publishing can be repeated after an interruption at any step', async () => {
  const shop = await openProject();
  await shop.openChat();
  await writeFile(join(shop.chat, 'index.html'), 'Two');
  await writeFile(join(shop.folder, 'about.html'), 'About');
  await shop.git('add', '.');
  await shop.git('commit', '-qm', 'Say who we are');
  const { isProjectRootRegistered, getManagedGitConnection } = shop.options;

  // The first interruption comes when publishing asks for the connection, before anything can be
  // pushed.
  shop.options.getManagedGitConnection = async () => {
    throw new Error('Killed');
  };
  expect(await shop.publish(shop.chat)).toMatchObject({ success: false });
  shop.options.getManagedGitConnection = getManagedGitConnection;
  // Git keeps the remote-tracking branch in this file. The function push writes that ref only
  // after the server has the commit, so the file marks the moment after the push.
  const pushed = join(shop.folder, '.git/refs/remotes/origin/main');
  // The second interruption: as soon as the push is recorded, the folders count as unregistered,
  // which stops publishing before it updates the project folder.
  shop.options.isProjectRootRegistered = (path) =>
    isProjectRootRegistered(path) && !existsSync(pushed);
  expect(await shop.publish(shop.chat)).toMatchObject({ success: false });
  expect(existsSync(pushed)).toBe(true);
  // The server is now ahead of the project folder, which still has the old page.
  expect(await readFile(join(shop.folder, 'index.html'), 'utf8')).toBe('One');
  shop.options.isProjectRootRegistered = isProjectRootRegistered;

  // The third attempt has to finish the rest. If the remote branch already contains the chat's
  // commit, promoteCommit returns the remote commit without another push.
  expect(await shop.publish(shop.chat)).toMatchObject({ success: true });
  expect(await shop.livePage()).toBe('Two');
  expect(await readFile(join(shop.folder, 'index.html'), 'utf8')).toBe('Two');
  expect(await shop.git('status', '--porcelain')).toBe('');
});

it('publishing a chat again keeps changes that others made after its pull request was merged', async () => {
  const shop = await openProject();
  await shop.openChat();
  await writeFile(join(shop.chat, 'index.html'), 'Two');
  await shop.git('-C', shop.chat, 'commit', '-qam', 'Two');
  const headSha = await shop.git('rev-parse', 'idea');
  // A squash merge leaves this commit out of main's history. A plain merge would start from “One”,
  // see “Two” on one side and “Three” on the other, and report a conflict.
  const merged = { number: 1, url: '', state: 'MERGED', headSha };
  shop.options.pullRequests.findMerged = async () => merged;
  // Simulates a squash merge of the pull request (“Two”), followed by another change (“Three”).
  for (const text of ['Two', 'Three']) {
    await writeFile(join(shop.folder, 'index.html'), text);
    await shop.git('commit', '-qam', text);
  }
  expect(await shop.publish(shop.chat)).toMatchObject({ success: true });
  expect(await shop.livePage()).toBe('Three');

  // The chat continues on top of the merged commit. Only the new file may reach main; the chat's
  // older “Two” must not replace “Three”.
  await writeFile(join(shop.chat, 'about.html'), 'About');
  expect(await shop.publish(shop.chat)).toMatchObject({ success: true });
  expect(await shop.livePage()).toBe('Three');
  expect(await readFile(join(shop.folder, 'about.html'), 'utf8')).toBe('About');

  // Main deletes a file that the chat has published and still contains. The next publications must
  // not bring it back.
  await shop.git('rm', '-q', 'about.html');
  await shop.git('commit', '-qm', 'Say nothing');
  await writeFile(join(shop.chat, 'news.html'), 'One');
  expect(await shop.publish(shop.chat)).toMatchObject({ success: true });
  // Changes a file that the previous publication has just added, so this merge has to build on
  // that publication and not on the pull request's commit alone.
  await writeFile(join(shop.chat, 'news.html'), 'Two');
  expect(await shop.publish(shop.chat)).toMatchObject({ success: true });
  expect(await shop.git('ls-files')).toBe('index.html\nnews.html\nreadme.md');
  expect(await readFile(join(shop.folder, 'news.html'), 'utf8')).toBe('Two');
});

it("publishing merges into the project's main branch, whatever its name is", async () => {
  const shop = await openProject('master');
  await shop.openChat();
  await writeFile(join(shop.chat, 'index.html'), 'Two');
  expect(await shop.publish(shop.chat)).toMatchObject({ success: true });
  expect(await shop.livePage()).toBe('Two');
  // Looks for the text in the complete list of refs, so a remote-tracking branch called main would
  // fail the test too.
  expect(await shop.git('for-each-ref', '--format=%(refname)')).not.toContain('main');
  expect(await readFile(join(shop.folder, 'index.html'), 'utf8')).toBe('Two');
});

it("publishing fails with a specific error if it is already running, is canceled or can't use the folder", async () => {
  const shop = await openProject();
  // Both calls use the same folder. The second is refused at once and doesn't wait for the first.
  const answers = await Promise.all([shop.publish(shop.folder), shop.publish(shop.folder)]);
  expect(answers.filter(({ success }) => success)).toHaveLength(1);
  expect(answers).toContainEqual(expect.objectContaining({ code: 'PUBLISH_IN_PROGRESS' }));

  expect(await publishCurrentWorkspace({}, shop.options)).toMatchObject({ success: false });
  expect(await shop.publish('/nowhere')).toMatchObject({ code: 'UNREGISTERED_WORKSPACE' });
  // The path isn't registered either, but its parent folder is named like one for worktrees, so
  // the more specific code is expected.
  const lost = '/nowhere/shop-vostrel-worktrees/chat';
  expect(await shop.publish(lost)).toMatchObject({ code: 'WORKTREE_MISSING' });
  const cancelled = new AbortController();
  const { getDeviceId } = shop.options;
  // Publishing asks for the device ID along the way, which makes this a convenient point to cancel
  // after the start.
  shop.options.getDeviceId = () => {
    cancelled.abort();
    return 'desk';
  };
  expect(await shop.publish(shop.folder, cancelled.signal)).toMatchObject({ code: 'CANCELLED' });
  shop.options.getDeviceId = getDeviceId;
  const addLibrary = ['submodule', 'add', '-q', shop.folder, 'library'];
  // By default git refuses to clone a submodule from a local path, so the file protocol is allowed
  // for this one command.
  await shop.git('-c', 'protocol.file.allow=always', ...addLibrary);
  await shop.git('commit', '-qm', 'Use the library');
  // A commit of the project records only which commit the submodule is at. An uncommitted edit
  // inside it couldn't be published, so an error is expected.
  await writeFile(join(shop.folder, 'library/index.html'), 'Two');
  expect(await shop.publish(shop.folder)).toMatchObject({
    error: 'The submodule library has uncommitted changes. Commit them in the submodule first.',
  });
  // The submodule still has its uncommitted edit, so this answer also shows that the missing
  // branch is reported first.
  await shop.git('checkout', '-q', '--detach');
  expect(await shop.publish(shop.folder)).toEqual({
    success: false,
    code: 'VOSTREL_GIT_PUBLISH_FAILED',
    error: 'Check out a local branch before publishing.',
  });
  // The project is registered only for the device “desk”. The failed lookup takes precedence over
  // the detached HEAD, which is still in place.
  shop.options.getDeviceId = () => 'elsewhere';
  expect(await shop.publish(shop.folder)).toMatchObject({ code: 'PROJECT_LOOKUP_FAILED' });
});

it("a collaborator's attempt to publish is refused, and commits nothing", async () => {
  const shop = await openProject();
  await shop.openChat();
  await writeFile(join(shop.chat, 'index.html'), 'Two');
  const before = await shop.git('for-each-ref');
  const member = await service.signIn('collaborator');
  await addTestProjectMember(owner, member, shop.id);
  // Only the access token changes. The git connection would still be granted to the owner, so the
  // refusal can't come from there.
  shop.options.getAccessToken = async () => member.token;
  expect(await shop.publish(shop.chat)).toMatchObject({ code: 'OWNER_ONLY' });
  expect(await shop.git('for-each-ref')).toBe(before);
  // The chat's change must still be uncommitted, just as it was before the attempt.
  expect(await shop.git('-C', shop.chat, 'status', '--porcelain')).toBe('M index.html');
});

it('the publishing tool for agents returns the result, or the reason if publishing has failed', async () => {
  const shop = await openProject();
  await shop.openChat();
  await writeFile(join(shop.chat, 'index.html'), 'Two');
  // The adapter reads this variable anew with each call, so the test can detach the chat later.
  // The value needn't be the real project ID, because the publish function below uses only the
  // path.
  let project_id: string | null = 'p';
  // The method is taken off its object and called on its own, so it has to work without its usual
  // this.
  const { execute } = new DeploymentToolAdapter({
    getConversation: async () => ({ project_id }),
    isSentToGitHub: async () => false,
    publish: ({ projectPath }, signal) => shop.publish(projectPath, signal),
  });
  const call = async (signal = new AbortController().signal, projectPath = shop.chat) => {
    const params = { $case: 'publishCurrentWorkspace' as const, publishCurrentWorkspace: {} };
    const context = { requestId: 'r', conversationId: 'c', projectPath, signal };
    const result = await execute({ toolCallId: 't', params } as ToolRequest, context);
    // Object turns a missing outcome into an empty object, so the helper returns undefined instead
    // of throwing here.
    const outcome = Object(result?.outcome).publishCurrentWorkspace;
    return outcome as PublishCurrentWorkspaceResult;
  };

  const stopped = new AbortController();
  const { getManagedGitConnection } = shop.options;
  // Cancels in the middle of publishing, when the connection is requested, and still returns a
  // valid one. Only the signal can stop the rest.
  shop.options.getManagedGitConnection = async (...asked) => {
    stopped.abort();
    return getManagedGitConnection(...asked);
  };
  expect((await call(stopped.signal)).errorMessage).toBe('Deployment request was cancelled.');
  shop.options.getManagedGitConnection = getManagedGitConnection;
  // The chat had an uncommitted edit before the call. Its clean status shows that the edit was
  // already committed when the cancellation took effect.
  for (const place of [shop.folder, shop.chat]) {
    expect(await shop.git('-C', place, 'status', '--porcelain')).toBe('');
  }

  // Either call may win, so the answers are sorted and the message is taken from whichever failed.
  const [agents, users] = await Promise.all([call(), shop.publish(shop.chat)]);
  expect([agents.success, users.success].sort()).toEqual([false, true]);
  expect(agents.errorMessage || (!users.success && users.error)).toMatch(/Wait for it to finish/);
  expect(await shop.livePage()).toBe('Two');
  // With another branch checked out in the project folder, publishing still works but leaves the
  // folder alone and says so in the notice.
  await shop.git('checkout', '-qb', 'other');
  expect((await call()).notice).toMatch(/^Your project folder was not updated: .* branch other/);
  // Without a project the adapter must answer by itself, and with empty strings for the
  // deployment's ID and status.
  project_id = null;
  expect(await call()).toMatchObject({
    success: false,
    deploymentId: '',
    status: '',
    errorMessage: 'The current chat is not attached to a project.',
  });
});
