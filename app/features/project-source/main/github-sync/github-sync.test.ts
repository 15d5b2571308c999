/*
 * Runs “Sync GitHub” and two related functions with real git against a GitHub server and a cloud
 * service that are started for the tests. Both servers live as long as the whole suite, while the
 * home folder, desktop and project folder are made anew for every test. Most tests create a
 * project with `newProject`, change files or remotes, call `sync` or `clickSync`, and then compare
 * the answer with what GitHub, the cloud record and the local folder hold. Tests steer the server
 * through its request hooks and steer access through the shared `generation` and
 * `commandCredential` variables.
 */
import { appendFile, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it as test, vi } from 'vitest';
import { registerGitEnvironmentProvider } from '../../../../../base/node/git';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { removeFolderWithRetries } from '../../../../../base/node/remove-folder-fixture';
import { startTestService, type TestService } from '../../../../../local/cloud/test-service';
import { GitHub, isGhInstalled, type User } from '../../../../../tests/github/github';
import { resolveProjectCheckoutRegistration } from '../checkouts/checkout-registration';
import { TestDesktop } from '../checkouts/desktop-fixture';
import type { GitHubAccess } from '../checkouts/github-connection';
import { createGitHubCommands } from '../custody/github/github-commands';
import type { GitHubCredentialSource } from '../custody/github/github-integration';
import { createHomeFolderSignedInToGitHub } from '../publishing/github-home-fixture';
import { ensureStarterBaseline, prepareStarterBaseline } from '../starters/starter-baseline';
import { storeBranchBase } from '../workspace/branch-base';
import { copyCheckoutState } from '../workspace/worktrees/copy-checkout-state';
import { createGitHubRepositoryForProject } from './ensure-project-repository';
import { createGithubSyncHandler } from './github-sync';
import { updateRepositoryRecordInCloud } from './register-project-repository';

/**
 * The tests are skipped on a computer without `gh`, because the sync creates repositories with it.
 */
const it = test.runIf(isGhInstalled);

let github: GitHub;
let cloud: TestService;
let desktop: TestDesktop;
let folder: string;
/**
 * Read through the `github` service. Raising it during a sync makes that sync's access check fail.
 * It isn't reset between tests, so a test may rely on a change but not on a certain value.
 */
let generation = 0;
/**
 * Tests replace this function after `beforeEach` has run. The commands therefore call it through
 * an arrow function, which looks up the current value each time.
 */
let commandCredential: GitHubCredentialSource['commandCredential'];

beforeAll(async () => {
  github = await GitHub.start();
  cloud = await startTestService();
});
beforeEach(async () => {
  const home = await createHomeFolderSignedInToGitHub(github);
  // The handler logs each failure that it catches. Many tests provoke failures, so the log is
  // silenced.
  vi.spyOn(console, 'error').mockReturnValue();
  // The server outlives a test, so its repositories, requests and hooks must be reset here.
  // `isCreation` also relies on starting without repositories.
  github.repositories.clear();
  github.requests.length = 0;
  [github.onRequest, github.afterRequest] = [() => undefined, () => undefined];
  // Without a token from the app, the tests run on the sign-in to `gh` in the home folder.
  commandCredential = async () => ({ token: null });
  desktop = new TestDesktop(cloud, await cloud.signIn('host'), home);
  const account = {
    appIdentity: async () => null,
    assertProjectCreationReady: async () => {},
    sourceProvider: async () => 'github' as const,
  };
  // Replaces two services on the existing object, so that each handler created from
  // `desktop.services` later gets them.
  Object.assign(desktop.services, {
    github: {
      account,
      generation: () => generation,
      commands: createGitHubCommands({ commandCredential: (scope) => commandCredential(scope) }),
      repositoryToken: async () => null,
      commandEnvironment: async () => process.env,
    } satisfies GitHubAccess,
    // Reads the record from the cloud service on every call. A repository that one sync registers
    // is thus the known repository of the next sync.
    async readProjectSource(id: string) {
      const project = await desktop.caller.json('GET', `/projects/${id}`);
      const { name, path, source_provider: provider, repository_full_name: repository } = project;
      return { name, path, provider, repository };
    },
  });
  // The folder's name becomes the suggested name of the repository, which is why tests expect
  // `ada/` followed by the base name. The time keeps the names of different tests apart.
  folder = join(home, `shop-${Date.now()}`);
  await mkdir(folder);
  // The handler refuses a folder that isn't authorized, so tests must also remember each worktree
  // that they sync.
  await desktop.registry.remember(folder);
});
afterEach(async () => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  // The project folder and all worktrees lie in the home folder, so removing it removes them too.
  await removeFolderWithRetries(desktop.home);
});
afterAll(async () => {
  await cloud.close();
  await github.stop();
});

/**
 * Always runs in the project folder, even in tests that sync a worktree. For other folders, tests
 * call `runGit` themselves.
 */
const git = (...args: string[]) => runGit(args, folder);

/**
 * Registers a project with one file, `a.txt`. Tests that need a commit before the first sync call
 * `ensureStarterBaseline` afterwards.
 */
async function newProject() {
  await writeFile(join(folder, 'a.txt'), 'one\n');
  await prepareStarterBaseline(folder);
  const { checkout } = await resolveProjectCheckoutRegistration(folder, {
    deviceId: 'desk',
    originRuntimeId: 'runtime',
  });
  // Names no repository, so the first sync has to create one.
  const facts = { name: 'Shop', project_origin: 'new', source_provider: 'github', checkout };
  return (await desktop.caller.json('POST', '/projects', facts)) as { id: string };
}

/** Sends the request that the window sends when the user clicks “Sync GitHub”. */
const clickSync = (project: { id: string }, projectPath = folder, wish: object = {}) =>
  createGithubSyncHandler(desktop.services)({ projectId: project.id, projectPath, ...wish });

/** Clicks “Sync GitHub”, and agrees to push all files about which the user is asked. */
async function sync(project: { id: string }, projectPath = folder, wish: object = {}) {
  const answer = await clickSync(project, projectPath, wish);
  // Only a question about the user's files is answered. Any other failure is returned as it is, so
  // that tests can check its code. The second answer is final, even if it contains another
  // question.
  if (answer.success || !answer.ownFiles) return answer;
  const ownFiles = { names: answer.ownFiles, takesAlong: true };
  return clickSync(project, projectPath, { ...wish, ownFiles });
}

/**
 * `gh` creates a repository through GraphQL, but also sends other queries there. Checked after a
 * request, the size tells them apart: it is 0 until the creation has taken effect. From then on,
 * every GraphQL request matches.
 */
const isCreation = (request: string) => request === 'POST /graphql' && github.repositories.size > 0;

it("“Sync GitHub” creates a new project's repository with `gh`, and later pushes changes to it", async () => {
  const project = await newProject();
  const name = `ada/${basename(folder)}`;
  const first = await sync(project);
  expect(first).toMatchObject({ success: true, repositoryFullName: name, branch: 'main' });
  // Equal hashes show that GitHub has exactly the local commit, not just the same files.
  expect(await github.read(name, 'log', '--format=%H', 'main')).toBe(
    await git('rev-parse', 'HEAD'),
  );
  expect(await desktop.caller.json('GET', `/projects/${project.id}`)).toMatchObject({
    repository_full_name: name,
    source_provider: 'github',
  });

  await writeFile(join(folder, 'b.txt'), 'two\n');
  // Must stay out of the push although `sync` agrees to everything it is asked about. The example
  // file beside it holds no value and is pushed.
  await writeFile(join(folder, '.env'), 'KEY=secret\n');
  await writeFile(join(folder, '.env.example'), 'KEY=\n');
  expect(await sync(project)).toMatchObject({ success: true, createdCommit: true });
  expect((await github.read(name, 'ls-tree', '--name-only', 'main')).split('\n')).toEqual([
    '.env.example',
    'a.txt',
    'b.txt',
  ]);
  // The author's address has GitHub's no-reply form, the account's number and login joined by a
  // plus sign.
  expect(await git('log', '-1', '--format=%s %an %ae')).toBe(
    'Drafted ada 7+ada@users.noreply.github.com',
  );
  expect(github.repositories.size).toBe(1);
});

it("“Sync GitHub” pushes the main branch to a new repository before a chat's branch", async () => {
  const project = await newProject();
  // The worktree's new branch needs a commit to start from.
  await ensureStarterBaseline(folder);
  const worktree = join(desktop.home, 'worktree');
  await git('worktree', 'add', '-q', '-b', 'chat', worktree);
  await desktop.registry.remember(worktree);
  await writeFile(join(worktree, 'c.txt'), 'three\n');
  // The path is a worktree, not the folder in the project's record. The handler accepts it because
  // git lists it among the project's worktrees.
  expect(await sync(project, worktree)).toMatchObject({ success: true, branch: 'chat' });
  const name = `ada/${basename(folder)}`;
  const refs = await github.read(name, 'for-each-ref', '--format=%(refname:short)');
  // Git sorts refs by name, so `chat` comes first here regardless of the order in which the
  // branches were pushed.
  expect(refs).toBe('chat\nmain');
});

it("“Sync GitHub” commits and pushes the user's own files only with the user's consent", async () => {
  const project = await newProject();
  expect(await sync(project)).toMatchObject({ success: true });
  const name = `ada/${basename(folder)}`;
  await writeFile(join(folder, 'todo.txt'), 'private');
  // Uses `clickSync`, because `sync` would agree to the question that is checked here.
  expect(await clickSync(project)).toMatchObject({ ownFiles: ['todo.txt'], isProjectFolder: true });
  await git('switch', '-qc', 'spike');
  await git('-c', 'user.name=Ada', '-c', 'user.email=a@b', 'commit', '-qm', 'Try', '--allow-empty');
  const worktree = join(`${folder}-vostrel-worktrees`, 'chat');
  await git('worktree', 'add', '-q', '--no-checkout', '-b', 'chat', worktree);
  // Records that `chat` started from `spike`, the branch with the user's own commit.
  await storeBranchBase(folder, 'chat', 'spike');
  await desktop.registry.remember(worktree);
  await copyCheckoutState(folder, worktree);
  await writeFile(join(worktree, 'c.txt'), 'three\n');
  // The question about commits comes before the one about files. Agreeing to the first leads to
  // the second.
  expect(await clickSync(project, worktree)).toMatchObject({
    code: 'OWN_COMMITS',
    error: expect.stringContaining(
      "branch has a commit that you haven't pushed to GitHub yet: “Try”.",
    ),
  });
  const sendsOwnCommits = true;
  const asked = { ownFiles: ['todo.txt'], isProjectFolder: false };
  expect(await clickSync(project, worktree, { sendsOwnCommits })).toMatchObject(asked);
  // Neither question may have pushed anything, so GitHub still has only the branch of the first
  // sync.
  expect(await github.read(name, 'for-each-ref', '--format=%(refname:short)')).toBe('main');
  // Declining to take the file along doesn't stop the sync. It only leaves the file out of the
  // commit.
  const ownFiles = { names: ['todo.txt'], takesAlong: false };
  const wish = { sendsOwnCommits, ownFiles };
  expect(await clickSync(project, worktree, wish)).toMatchObject({ success: true });
  // The user's commit was already pushed to GitHub, so this sync needs no confirmation.
  expect(await clickSync(project, worktree)).toMatchObject({ success: true });
  expect(await github.read(name, 'ls-tree', '--name-only', 'chat')).toBe('a.txt\nc.txt');
  // This looks at the project folder, where the user's file must still be untracked and in place.
  expect(await git('status', '--porcelain')).toBe('?? todo.txt');
});

it('“Sync GitHub” creates no second repository if it was interrupted after creating the first', async () => {
  const project = await newProject();
  // Changes the generation right after GitHub has created the repository, so the sync stops before
  // its first push.
  github.afterRequest = (request) => {
    if (isCreation(request)) generation += 1;
    return undefined;
  };
  expect(await sync(project)).toMatchObject({ code: 'PROJECT_ACCESS_CHANGED' });
  const name = `ada/${basename(folder)}`;
  // The repository exists but has no branch. The next sync must use it rather than create another.
  expect(await github.read(name, 'for-each-ref')).toBe('');
  github.afterRequest = () => undefined;
  github.requests.length = 0;
  expect(await sync(project)).toMatchObject({ success: true, repositoryFullName: name });
  expect(github.repositories.size).toBe(1);
});

it('“Sync GitHub” finds the repository that GitHub has created even if the response was lost', async () => {
  const project = await newProject();
  // The server has already created the repository when this hook replaces its response with an
  // error. The sync can't know the outcome, so its message tells the user to check the name.
  github.afterRequest = (request) =>
    isCreation(request) ? new Response('', { status: 502 }) : undefined;
  const lost = {
    success: false,
    error: expect.stringContaining('whether that name already exists'),
  };
  expect(await sync(project)).toMatchObject(lost);
  github.afterRequest = () => undefined;
  expect(await sync(project)).toMatchObject({ success: true });
  expect(github.repositories.size).toBe(1);
});

it('“Sync GitHub” registers the repository of a project that was added before the user signed in', async () => {
  await github.createRepository('ada/Early');
  await writeFile(join(folder, 'a.txt'), 'one');
  await prepareStarterBaseline(folder);
  await git('remote', 'add', 'origin', 'git@github.com:ada/Early.git');
  // Signs the home folder out, so that the registration can't look up the origin's repository and
  // leaves it null.
  await github.signIn(desktop.home, null);
  const { checkout, repository } = await resolveProjectCheckoutRegistration(folder, {
    deviceId: 'desk',
    originRuntimeId: 'runtime',
  });
  expect(repository).toBeNull();
  const facts = { name: 'Shop', project_origin: 'import', checkout };
  const { id } = (await desktop.caller.json('POST', '/projects', facts)) as { id: string };
  const read = () => desktop.caller.json('GET', `/projects/${id}`);
  const services = desktop.services as Parameters<typeof updateRepositoryRecordInCloud>[1];
  // A failed lookup must reject and leave the record unchanged. The same call succeeds once the
  // user has signed in.
  await expect(updateRepositoryRecordInCloud(id, services)).rejects.toThrow();
  expect(await read()).toMatchObject({ repository_full_name: null });
  await github.signIn(desktop.home);
  await updateRepositoryRecordInCloud(id, services);
  expect(await read()).toMatchObject({ repository_full_name: 'ada/Early' });

  // An origin that points to a different repository must not change the record, even though that
  // repository exists and belongs to the same user.
  await github.createRepository('ada/other');
  await git('remote', 'set-url', 'origin', 'https://github.com/ada/other.git');
  await updateRepositoryRecordInCloud(id, services);
  expect(await read()).toMatchObject({ repository_full_name: 'ada/Early' });
  // Here the origin's name changes too, but it is still the same repository, so the record takes
  // the new name.
  await github.rename('ada/Early', 'ada/later');
  await git('remote', 'set-url', 'origin', 'https://github.com/ada/later.git');
  await updateRepositoryRecordInCloud(id, services);
  expect(await read()).toMatchObject({ repository_full_name: 'ada/later' });
});

it("“Sync GitHub” pushes nothing if the origin isn't the project's repository", async () => {
  const project = await newProject();
  // The user could push to this repository, so the refusal below can only come from its not being
  // the project's.
  await github.createRepository('ada/other');
  expect(await sync(project)).toMatchObject({ success: true });
  await git('remote', 'set-url', 'origin', 'https://github.com/ada/other.git');
  expect(await sync(project)).toMatchObject({ code: 'GITHUB_SOURCE_CHANGED' });
  // The path stays the same and only the host differs, which must be refused as well.
  await git('remote', 'set-url', 'origin', 'https://example.com/ada/other.git');
  expect(await sync(project)).toMatchObject({ code: 'GITHUB_SOURCE_CHANGED' });
  expect(await github.read('ada/other', 'for-each-ref')).toBe('');
});

it('“Sync GitHub” reports a hook that refuses a commit or push, and uncommitted changes in a submodule', async () => {
  const project = await newProject();
  // Makes the first commit before a hook exists, so that the hook meets only the commit of
  // `b.txt`.
  await ensureStarterBaseline(folder);
  await writeFile(join(folder, 'b.txt'), 'two\n');
  // The order matters. The refused commit leaves `b.txt` uncommitted, so the second round can
  // commit it and then fail at the push.
  for (const [name, code, refusal] of [
    ['pre-commit', 'COMMIT_REFUSED', 'Nothing was committed.'],
    ['pre-push', 'PUSH_REFUSED', 'A Git hook of this project rejected the push.'],
  ] as const) {
    const hook = join(folder, '.git/hooks', name);
    await mkdir(join(folder, '.git/hooks'), { recursive: true });
    // The hook's text resembles a permission or network failure, but the answer must still name
    // the hook as the cause. Git runs a hook only if it is executable, hence the mode.
    await writeFile(hook, '#!/bin/sh\necho "Permission denied: timeout" >&2\nexit 1\n', {
      mode: 0o755,
    });
    const error = `${refusal} Permission denied: timeout`;
    expect(await sync(project)).toEqual({ success: false, code, error });
    await rm(hook);
  }

  const part = join(folder, 'part');
  await git('init', '-q', part);
  await writeFile(join(part, 'c.txt'), 'three\n');
  const inPart = (...args: string[]) => runGit(args, part);
  await inPart('add', '.');
  // Gives the nested repository a commit, which git needs before the outer repository can refer to
  // it.
  await inPart('-c', 'user.name=Ada', '-c', 'user.email=a@b', 'commit', '-qm', 'Part');
  const inner = expect.stringContaining('“part” is a separate Git repository');
  expect(await sync(project)).toMatchObject({ success: false, error: inner });
  // Makes the nested repository a submodule, after which the outer repository can be synced.
  await git('submodule', '--quiet', 'add', './part', 'part');
  expect(await sync(project)).toMatchObject({ success: true });
  // An uncommitted change in a submodule doesn't alter the commit to which the project refers.
  // There is nothing to commit, so the answer reports the folder as left behind.
  await writeFile(join(part, 'c.txt'), 'four\n');
  expect(await sync(project)).toMatchObject({ createdCommit: false, leftBehind: ['part'] });
  await writeFile(join(folder, 'b.txt'), 'five\n');
  expect(await sync(project)).toMatchObject({ createdCommit: true, leftBehind: ['part'] });
});

it("“Sync GitHub” suggests another repository name if the project's name is taken", async () => {
  const project = await newProject();
  const name = basename(folder);
  // Takes the name that the sync is going to suggest, without connecting the repository to the
  // project.
  await github.createRepository(`ada/${name}`);
  const taken = await sync(project);
  expect(taken).toMatchObject({ success: false, code: 'GITHUB_REPOSITORY_NAME_TAKEN' });
  // The folder's name ends in a long number, which isn't taken for a counter. For example,
  // `shop-1700000000000` leads to `shop-1700000000000-2`.
  const { otherName: repositoryName } = taken as { otherName: string };
  expect(await sync(project, folder, { repositoryName })).toMatchObject({
    success: true,
    repositoryFullName: `ada/${repositoryName}`,
  });
  expect(await github.read(`ada/${name}`, 'for-each-ref')).toBe('');
});

it('“Sync GitHub” merges newer commits from GitHub if the user agrees and there is no conflict', async () => {
  const project = await newProject();
  // With this setting, a plain `git merge` refuses to join diverged branches. The sync must merge
  // all the same.
  await git('config', 'merge.ff', 'only');
  const name = `ada/${basename(folder)}`;
  expect(await sync(project)).toMatchObject({ success: true });
  const ada = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com'];
  // Replaces a commit that GitHub already has, so the local branch and GitHub's have diverged
  // without anyone else pushing.
  await git(...ada, 'commit', '--quiet', '--amend', '--message', 'In better words');
  const refused = await sync(project, folder, { sendsOwnCommits: true });
  expect(refused).toMatchObject({ code: 'BRANCH_REWRITTEN' });
  // Takes the command out of the error message and runs it, which checks that the advice really
  // lets the next sync succeed.
  const [, command = ''] = /run git (.+) in your/.exec(refused.success ? '' : refused.error) ?? [];
  await git(...command.split(' '));
  expect(await sync(project)).toMatchObject({ success: true });

  // A second clone plays another person who pushes to the same branch.
  const elsewhere = join(desktop.home, 'elsewhere');
  const commitElsewhere = async (file: string, text: string) => {
    await writeFile(join(elsewhere, file), text);
    const there = (...args: string[]) => runGit(args, elsewhere);
    await there('add', '.');
    await there('-c', 'user.name=Grace', '-c', 'user.email=g@b', 'commit', '-qm', file);
    await there('push', '-q', 'origin', 'main');
  };
  await git('clone', '-q', `https://github.com/${name}.git`, elsewhere);
  await commitElsewhere('theirs.txt', 'one\n');
  await writeFile(join(folder, 'ours.txt'), 'one\n');
  expect(await sync(project)).toMatchObject({ code: 'GITHUB_PUSH_REJECTED' });
  expect(await sync(project, folder, { mergeNewer: true })).toMatchObject({ success: true });
  expect(await github.read(name, 'ls-tree', '--name-only', 'main')).toBe(
    'a.txt\nours.txt\ntheirs.txt',
  );

  // The last sync pushed a merge, so the clone must catch up before its own push can be accepted.
  await runGit(['pull', '-q'], elsewhere);
  await commitElsewhere('own.txt', 'theirs\n');
  // Git may overwrite an ignored file during a merge without a warning. The sync must notice that
  // GitHub's new `own.txt` would replace the user's ignored one, and refuse.
  const ignored = join(desktop.home, 'ignored');
  await writeFile(ignored, 'own.txt\n');
  await git('config', 'core.excludesFile', ignored);
  await writeFile(join(folder, 'own.txt'), 'mine\n');
  await writeFile(join(folder, 'ours.txt'), 'two\n');
  expect(await sync(project, folder, { mergeNewer: true })).toMatchObject({
    error: 'Uncommitted work in own.txt would be lost. Move it to another folder, then try again.',
  });
  expect(await readFile(join(folder, 'own.txt'), 'utf8')).toBe('mine\n');
  await rm(join(folder, 'own.txt'));
  expect(await sync(project, folder, { mergeNewer: true })).toMatchObject({ success: true });

  await runGit(['pull', '-q'], elsewhere);
  await commitElsewhere('a.txt', 'theirs\n');
  // Both sides have now changed the same line, so the merge has a conflict.
  await writeFile(join(folder, 'a.txt'), 'ours\n');
  expect(await sync(project, folder, { mergeNewer: true })).toMatchObject({
    code: 'GITHUB_MERGE_REFUSED',
    unmerged: 'origin/main',
  });
  // The failed merge must leave no trace: no conflict markers or changes remain, and the user's
  // version is committed.
  expect(await git('status', '--porcelain')).toBe('');
  expect(await git('show', 'HEAD:a.txt')).toBe('ours');
});

it("“Sync GitHub” uses the GitHub App's token without storing it in git's settings", async () => {
  // Signs out of `gh`, so that only the app's token can give access.
  await github.signIn(desktop.home, null);
  const token = 'ghu_ofTheApp';
  github.tokens.set(token, { user: github.users[0] as User, isApps: true });
  const identity = { name: 'ada', email: 'ada@example.com' };
  commandCredential = async ({ purpose, repository } = {}) => {
    // A request for the identity gets no token. Other requests get one, along with the
    // repository's id and name if it exists on the server by then.
    if (purpose === 'identity') return { token: null, managed: true, identity };
    const found = github.repositories.get(repository ?? '');
    return {
      token,
      managed: true,
      identity,
      ...(found && { repository: { id: `${found.id}`, fullName: found.full_name } }),
    };
  };
  Object.assign(desktop.services.github ?? {}, { repositoryToken: async () => token });
  const project = await newProject();
  expect(await sync(project)).toMatchObject({ success: true });
  expect(await git('config', '--list')).not.toContain('ofTheApp');
  expect(await git('config', '--get', 'remote.origin.url')).toBe(
    `https://github.com/ada/${basename(folder)}.git`,
  );
  // A dry run contacts GitHub but changes nothing there. It works while the provider supplies the
  // token and fails once the provider is removed, so the token can't have been stored.
  const push = ['push', '--dry-run', 'origin', 'main'];
  const uninstall = registerGitEnvironmentProvider(
    createGitHubCommands({ commandCredential }).githubGitCommandEnvironment,
  );
  // Removes the provider even if the push fails, because it would otherwise affect the git
  // commands of later tests.
  await git(...push).finally(uninstall);
  await expect(git(...push)).rejects.toThrow();
});

it("a new project's repository is created only with the name and account that the user has confirmed", async () => {
  const project = await newProject();
  await ensureStarterBaseline(folder);
  await appendFile(join(desktop.home, '.gitconfig'), '[user]\n\tname = Ada\n\temail = a@b\n');
  const request = {
    projectPath: folder,
    projectId: project.id,
    allowPush: true,
    repositoryName: 'shop',
    expectedAccount: 'ada',
  };
  // Calls the creation directly, without the handler, and lets each case override one confirmed
  // value.
  const ensure = (more: object = {}) =>
    createGitHubRepositoryForProject({ ...request, ...more }, desktop.services);
  // The account that is signed in is `ada`, so a confirmation for another account must create
  // nothing.
  expect(await ensure({ expectedAccount: 'grace' })).toMatchObject({
    provisioned: false,
    error: expect.stringContaining('still signed in to the account you were shown'),
  });
  // A command could take a name with a leading hyphen for an option.
  expect(await ensure({ repositoryName: '-x' })).toMatchObject({ success: false });
  await github.createRepository('ada/taken');
  expect(await ensure({ repositoryName: 'taken' })).toMatchObject({
    provisioned: false,
    error: 'A repository with that name already exists on your GitHub account.',
  });
  // An uncommitted file must neither be pushed nor prevent the push.
  await writeFile(join(folder, 'new.txt'), 'new');
  expect(await ensure()).toEqual({
    success: true,
    provisioned: true,
    route: 'github',
    pushed: true,
    repositoryFullName: 'ada/shop',
  });
  // Calling it again reports the existing repository instead of creating a second one.
  expect(await ensure()).toMatchObject({ alreadyPresent: true, repositoryFullName: 'ada/shop' });
  expect(await github.read('ada/shop', 'log', '--format=%s', 'main')).toBe(
    'Initialize project starter',
  );
  expect(await github.read('ada/shop', 'ls-tree', '--name-only', 'main')).not.toContain('new.txt');
});
