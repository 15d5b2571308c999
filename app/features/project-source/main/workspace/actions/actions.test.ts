/*
 * Tests the git actions of a conversation against real repositories in a temporary folder, with
 * mocks for the conversation store, the message drafts, the user's identity and the project's
 * registration. `beforeEach` creates a new repository and conversation record in variables that
 * the helpers and mocks read when they are called, so a test can replace them midway. A test of
 * the service first calls `start`, which connects it to a fake desktop shell. It then sends
 * requests over the shell's channels and compares the replies with what git reports. The last
 * blocks call the metadata lock, the binding check, the commit drafts and the branch summaries
 * directly, without `start`.
 */
import { once } from 'node:events';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { findFreePort } from '../../../../../../base/node/free-port';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import { removeFolderWithRetries } from '../../../../../../base/node/remove-folder-fixture';
import { eventually } from '../../../../../../tests/eventually';
import { createFakeDesktopShell, type FakeDesktopShell } from '../../../../../shell/fake';
import { PROJECT_SOURCE_IPC } from '../../../contract';
import type { ConversationRecord } from '../../../contract/conversation-record';
import type { GitActionRequest, GitActionViewEvent } from '../../../contract/git-actions';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { PullRequestInfo } from '../../../contract/pull-requests';
import { readRealPathAndInode, type TrustedProjectRoot } from '../../files/trusted-project-root';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../../project-fixture';
import type { GitIdentity } from '../../publishing/commit';
import { buildLocalContext, contextToMetadata } from '../git-context';
import { GitContextService } from '../observation/git-context-service';
import type { PullRequestService } from '../observation/pull-requests';
import { readBranchSummary } from './branch-summary';
import { withConversationGitMetadataLock } from './conversation-metadata';
import { setupGitActionServiceIpc } from './git-action-channels';
import { GitActionService } from './git-action-service';
import {
  draftGitCommitMessageForProject,
  type GenerateCommitDraft,
} from './suggest-commit-message';
import { withValidatedPersistedGitProjectBinding } from './validate-binding';

const ipc = PROJECT_SOURCE_IPC;
let folder: string;
let project: string;
let roots: TrustedProjectRoot[];
/**
 * The conversation as the mocked store has it. Tests assign a new object to change it, and
 * `updateConversationGitMetadata` writes to it.
 */
let stored: ConversationRecord;
let shell: FakeDesktopShell;
const git = (...args: string[]) => runGit(args, project);
/**
 * Without a text, the file contains its own name. This is why a diff with a new file `new.txt` is
 * expected to contain `+new.txt`.
 */
const write = (name: string, text = name) => writeFile(join(project, name), text);
const generateCommitDraft = vi.fn<GenerateCommitDraft>();
/**
 * Reads `stored` at the time of the call, so it also returns a record that a test has assigned
 * after `start`.
 */
const fetchConversation = vi.fn(async (): Promise<ConversationRecord | null> => stored);
/**
 * `beforeEach` doesn't reset this mock, so tests should override it for single calls, as with
 * `mockResolvedValueOnce`.
 */
const resolveIdentity = vi.fn(
  async (): Promise<GitIdentity | null> => ({ name: 'Ada', email: 'ada@example.com' }),
);
/**
 * Merges only the top level of the metadata. A new `git` entry replaces the old one completely,
 * while entries that the update doesn't mention, such as `pull_request`, are kept.
 */
const updateConversationGitMetadata = vi.fn(async (_id: string, { metadata }) => {
  stored = { ...stored, metadata: { ...stored.metadata, ...metadata } };
  return stored;
});

beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  await mkdir(project);
  await makeRepository(project);
  await setGitIdentity(project);
  // Has to run after the folder was created, because it reads the real path and inode from the
  // disk.
  roots = [readRealPathAndInode(project) as TrustedProjectRoot];
  stored = { id: 'c', title: 'Login', metadata: {} };
  // The reset also removes implementations that a test has set, such as the one that switches
  // branches. The spaces around the message check that it is trimmed, because the tests expect
  // `Drafted`.
  generateCommitDraft.mockReset().mockResolvedValue({ message: ' Drafted ' });
  // Clears the recorded calls, because one test expects that there are none. The implementation
  // has to stay, since it updates `stored`.
  updateConversationGitMetadata.mockClear();
});

/**
 * The repository that the cloud service has stored for the project. Null if the cloud service has lost this entry and
 * the project hasn't been registered again yet.
 */
let repository: string | null;
/**
 * Nothing else sets `repository` to a name, so a test that sees `ada/shop` as the stored
 * repository knows that this function has run.
 */
const registerProjectAnew = vi.fn(async () => {
  repository = 'ada/shop';
});

/**
 * Creates a new shell and service for one test. Without `pullRequests`, the service can't create
 * or merge pull requests. Needs the `project` that `beforeEach` has set, because its path is
 * registered here.
 */
function start(pullRequests?: PullRequestService): void {
  repository = null;
  shell = createFakeDesktopShell();
  shell.windows.create({ title: 'Vostrel', width: 800, height: 600 });
  const registered = new Set([project]);
  const isProjectRootRegistered = (path: string) => registered.has(path);
  const service = new GitActionService({
    windows: shell.windows,
    isProjectRootRegistered,
    // Only the folder `own` can be registered on request. For other paths, the result tells
    // whether they are registered already.
    async authorizeProjectRoot(path) {
      if (path === join(folder, 'own')) registered.add(path);
      return registered.has(path);
    },
    // A function instead of the array itself, so that the service sees the array that `roots`
    // currently refers to.
    getAllowedProjectRoots: () => roots,
    generateCommitDraft,
    gitContextService: new GitContextService({ isProjectRootRegistered, pullRequests }),
    conversations: {
      fetchConversationForPromptContext: fetchConversation,
      updateConversationGitMetadata,
    },
    resolveIdentity,
    readProjectSource: async () => ({ provider: 'github', repository }),
    registerProjectAnew,
  });
  // Passes on what the setup returns as the cleanup, so that the handlers of one test don't
  // outlive it.
  onTestFinished(setupGitActionServiceIpc(shell.channels, service));
}

/**
 * A function, because `project` gets its value in `beforeEach`, after this line has run.
 */
const scope = () => ({ conversationId: 'c', projectPath: project });
/**
 * `more` is spread last, so it can add fields to the request, such as `expectedBranch`, and also
 * replace the default ones.
 */
const act = (operation: GitActionRequest['operation'], more = {}) =>
  shell.call(ipc.gitActionRun, { ...scope(), operation, ...more });

describe('running a git action', () => {
  // Starts without a pull request service, which is why `create-pr` and `merge-pr` are expected to
  // be rejected in this block.
  beforeEach(() => start());

  it('reports a missing sign-in if git would ask for one in a terminal', async () => {
    // Demands a sign-in for each request, so git looks for credentials and would finally ask for
    // them in a terminal.
    const host = createServer((_request, response) => {
      response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="Git"' }).end();
    });
    // Port 0 lets the system choose a free port. The address is known only once the server is
    // listening, so this has to be awaited before `address()` is read.
    await once(host.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => void host.close());
    const address = `http://127.0.0.1:${(host.address() as AddressInfo).port}`;
    await git('remote', 'add', 'origin', `${address}/ada/shop.git`);
    expect(await act('push')).toMatchObject({
      error: expect.stringContaining(`Git has no saved credentials for ${address}.`),
    });
    // Vostrel Git's credential helper prints this error while the agent runtime isn't connected to the cloud service.
    const reason = 'Vostrel has no credential for this repository: AUTHENTICATION_REQUIRED';
    // The `!` makes git run the value as a shell command. The function prints the reason to stderr
    // and returns no credentials, so the push fails as before, but a different message is
    // expected.
    await git('config', 'credential.helper', `!f() { echo "${reason}" >&2; }; f`);
    expect(await act('push')).toMatchObject({
      error: 'The remote could not be reached. Check your connection, then try again.',
    });
  });

  it('explains a push that fails for lack of permission, a moved repository or repository rules', async () => {
    const host = createServer(({ url }, response) => {
      // Git shows the text of a failed response only if its type is `text/plain`. Without this
      // header, the reason below wouldn't reach git's output.
      const headers = { 'Content-Type': 'text/plain', Location: '/ada/shop.git' };
      // The repository's name in the URL selects the case: `moved` is redirected, while `archived`
      // and `shop` are refused with different texts.
      response.writeHead(url?.includes('moved') ? 301 : 403, headers);
      const reason = url?.includes('archived')
        ? 'This repository was archived so it is read-only.'
        : 'Permission to ada/shop.git denied to grace.';
      response.end(`${reason}\n`);
    });
    await once(host.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => void host.close());
    const { port } = host.address() as AddressInfo;
    await git('remote', 'add', 'origin', `http://127.0.0.1:${port}/ada/shop.git`);
    expect(await act('push')).toMatchObject({
      error: expect.stringContaining('grace has no permission to push to ada/shop. Ask its owner'),
    });
    await git('remote', 'set-url', 'origin', `http://127.0.0.1:${port}/ada/archived.git`);
    expect(await act('push')).toMatchObject({
      error: expect.stringContaining('is archived, so nobody can push to it.'),
    });
    // Makes git fail at the redirect. Otherwise, it would follow it to `/ada/shop.git` and report
    // the missing permission instead.
    await git('config', 'http.followRedirects', 'false');
    await git('remote', 'set-url', 'origin', `http://127.0.0.1:${port}/ada/moved.git`);
    expect(await act('push')).toMatchObject({
      error: expect.stringContaining('/ada/moved.git has moved. Run git remote set-url origin'),
    });

    const remote = join(folder, 'ruled.git');
    await runGit(['init', '-q', '--bare', remote], folder);
    const rules = ['error: GH013: Repository rule violations found.', '- Sign your commits.'];
    // Joining with `' '` turns each rule into its own quoted argument, and `printf` writes one
    // line for each. The exit code 1 makes git refuse the push after these lines were sent to the
    // client.
    const hook = `#!/bin/sh\nprintf '%s\\n' '${rules.join("' '")}' >&2\nexit 1\n`;
    await writeFile(join(remote, 'hooks/pre-receive'), hook, { mode: 0o755 });
    await git('remote', 'set-url', 'origin', remote);
    for (const operation of ['push', 'push-base'] as const) {
      expect(await act(operation)).toMatchObject({
        error: 'The repository’s rules rejected this push. Sign your commits.',
      });
    }
  });

  it('reports a full disk, even if a hook failed because of it', async () => {
    await write('new.txt');
    const hook = join(project, '.git/hooks/pre-commit');
    // Each write to `/dev/full` fails as if the disk were full. So `cat` prints that error and the
    // hook fails, which must not be reported as an ordinary rejection by a hook.
    await writeFile(hook, '#!/bin/sh\nexec cat readme.md > /dev/full\n', { mode: 0o755 });
    expect(await act('commit')).toMatchObject({
      error: 'The disk is full. Free up some space, then try again.',
    });
  });

  it('commits with a drafted message and pushes, and keeps the commit if the push fails', async () => {
    await write('new.txt');
    await write('readme.md', 'changed');
    expect(await act('commit', { expectedBranch: 'main' })).toMatchObject({
      success: true,
      message: 'Committed changes successfully.',
      snapshot: { commitDisabled: true, git: { branch: 'main' } },
      conversation: { metadata: { git: { branch: 'main', repo_root: project } } },
    });
    expect(await git('log', '-1', '--format=%s')).toBe('Drafted');
    // The files are listed with the changed one before the new one. The text starts with the
    // subjects of earlier commits, here only `readme.md`, and the diff after them also contains
    // the untracked file. The flag `s` lets `.*` match across lines.
    expect(generateCommitDraft).toHaveBeenCalledWith({
      branch: 'main',
      conversation_title: 'Login',
      model_selection: null,
      changed_files: ['readme.md', 'new.txt'],
      diff: expect.stringMatching(
        /^Follow the style of this project's latest commits.*\n- readme.md\n\ndiff --git.*\+new.txt/s,
      ),
    });
    expect(await act('commit')).toMatchObject({ error: 'There are no local changes to commit.' });
    expect(await act('push')).toMatchObject({ error: 'There are no committed changes to push.' });

    const remote = join(folder, 'remote.git');
    await runGit(['init', '-q', '--bare', remote], folder);
    await git('remote', 'add', 'origin', remote);
    await write('b.txt');
    // `b.txt` isn't committed yet, so this push has to make a commit first. The next one finds a
    // commit that was made outside the action, and therefore has a different message.
    expect(await act('push')).toMatchObject({ message: 'Committed and pushed successfully.' });
    await commitFile(project, 'c.txt', 'c');
    expect(await act('push')).toMatchObject({ message: 'Pushed branch successfully.' });
    // Asks the bare repository itself, to check that the commit has arrived there and not just
    // that the action reported success.
    expect(await runGit(['--git-dir=.', 'rev-parse', 'main'], remote)).toBe(
      await git('rev-parse', 'HEAD'),
    );
    // The new branch has no upstream and no commits of its own. Although origin doesn't have this
    // branch, there is nothing to push until `own.txt` is committed.
    await git('checkout', '-q', '--no-track', '-b', 'own');
    expect(await act('push')).toMatchObject({ error: 'There are no committed changes to push.' });
    await commitFile(project, 'own.txt', 'own');
    expect(await act('push')).toMatchObject({ message: 'Pushed branch successfully.' });

    // Moves the remote away, so that the push fails after `d.txt` has been committed.
    await rename(remote, `${remote}-gone`);
    await write('d.txt');
    expect(await act('push')).toMatchObject({ error: expect.stringContaining('remote.git') });
    // An empty status shows that the commit was kept: if it had been undone, `d.txt` would be
    // listed here.
    expect(await git('status', '--porcelain')).toBe('');
    // Nothing listens on a free port, so the connection is refused at once, without a timeout.
    const closed = `https://127.0.0.1:${await findFreePort()}/shop.git`;
    await git('remote', 'set-url', 'origin', closed);
    expect(await act('push')).toMatchObject({
      error: 'The remote could not be reached. Check your connection, then try again.',
    });
  });

  it('pushes commits even if a submodule has uncommitted changes', async () => {
    const [origin, part] = [join(folder, 'origin.git'), join(folder, 'part')];
    await mkdir(part);
    await makeRepository(part);
    const add = ['submodule', '--quiet', 'add', part, 'part'];
    // By default, git refuses to clone a submodule from a local path. The setting is passed for
    // this command only and isn't saved in the repository.
    await git('-c', 'protocol.file.allow=always', ...add);
    await git('commit', '-qm', 'Part');
    await git('init', '-q', '--bare', origin);
    await git('remote', 'add', 'origin', origin);
    // Git reports the submodule as modified, but a commit in the outer repository can't include
    // this change. An action that takes it for a change to commit would fail or make no progress.
    await write('part/readme.md', 'half done');
    // The commit `Part` hasn't been pushed yet, so this push succeeds. The second one has nothing
    // left to push and explains the remaining change.
    expect(await act('push')).toMatchObject({ message: 'Pushed branch successfully.' });
    const error = 'Only files in submodules have changed. Commit them in the submodules first.';
    expect(await act('push')).toMatchObject({ error });
  });

  it('commits new files even if git is configured not to list them', async () => {
    // With this setting, `git status` hides untracked files, so `new.txt` would look like no
    // change at all if the action relied on the default.
    await git('config', 'status.showUntrackedFiles', 'no');
    await write('new.txt');
    expect(await act('commit')).toMatchObject({ success: true });
    expect(await git('show', '--name-only', '--format=', 'HEAD')).toBe('new.txt');
  });

  it('leaves unstaged changes uncommitted if the action is “commit-staged”', async () => {
    // Prepares one file for each state: `chosen.txt` is staged, `readme.md` is changed but not
    // staged, and `new.txt` is untracked.
    await write('chosen.txt');
    await git('add', '.');
    await write('readme.md', 'changed');
    await write('new.txt');
    const committed = () => git('show', '--name-only', '--format=', 'HEAD');
    expect(await act('commit-staged')).toMatchObject({ success: true });
    expect(await committed()).toBe('chosen.txt');
    expect(generateCommitDraft.mock.lastCall?.[0]).toMatchObject({ changed_files: ['chosen.txt'] });
    expect(await act('commit-staged')).toMatchObject({ error: 'No staged changes to commit.' });
    await git('add', 'new.txt');
    // In contrast to `commit-staged`, this also includes `readme.md`, which was never staged,
    // although the index already contains `new.txt`.
    expect(await act('commit')).toMatchObject({ success: true });
    expect(await committed()).toBe('new.txt\nreadme.md');
    // Three commits were requested after the first staging, but the one without staged changes
    // must fail before it asks for a draft.
    expect(generateCommitDraft).toHaveBeenCalledTimes(2);
  });

  it('commits a new file outside the sparse checkout without deleting the other files there', async () => {
    await mkdir(join(project, 'far'));
    await commitFile(project, 'far/there.txt', 'a');
    // Removes `far` from the disk, because it is outside `near`, but keeps `far/there.txt` in the
    // index. The folder therefore has to be created again for the new file.
    await git('sparse-checkout', 'set', 'near');
    await mkdir(join(project, 'far'));
    await write('far/new.txt');
    expect(await act('commit')).toMatchObject({ success: true });
    // A single `A` line is expected. If the missing `far/there.txt` were taken for a deleted file,
    // a line with `D` would appear, too.
    expect(await git('show', '--name-status', '--format=', 'HEAD')).toBe('A\tfar/new.txt');
  });

  it('shows the output of a git hook that rejects a commit', async () => {
    const hook = join(project, '.git/hooks/pre-commit');
    await writeFile(hook, '#!/bin/sh\necho "Run the formatter first."\nexit 1\n', { mode: 0o755 });
    await write('new.txt');
    expect(await act('commit')).toMatchObject({
      error: 'Nothing was committed. Run the formatter first.',
    });
    // The file exists already, so it stays executable without a `mode`. The text resembles an HTTP
    // error from git, but comes from the hook and must be shown unchanged.
    await writeFile(hook, '#!/bin/sh\necho "FAIL: GET / returned error: 500"\nexit 1\n');
    expect(await act('commit')).toMatchObject({
      error: 'Nothing was committed. FAIL: GET / returned error: 500',
    });
    await rm(hook);
    await write('new.txt', 'formatted');
    expect(await act('commit')).toMatchObject({ success: true });
    expect(await git('log', '-1', '--format=%s')).toBe('Drafted');
    // The draft of the first attempt is used again after both rejections, even though the content
    // of `new.txt` has changed since then.
    expect(generateCommitDraft).toHaveBeenCalledTimes(1);
  });

  it("commits with the name and email of the user's account if git has none configured", async () => {
    await git('config', '--unset', 'user.name');
    await git('config', '--unset', 'user.email');
    // The new home folder has no `.gitconfig`, so git can't find the name and email of whoever
    // runs the tests.
    vi.stubEnv('HOME', folder);
    onTestFinished(() => void vi.unstubAllEnvs());
    await write('new.txt');
    // Applies to the first attempt only. The second one gets the mock's default identity again.
    resolveIdentity.mockResolvedValueOnce(null);
    expect(await act('commit')).toMatchObject({ error: expect.stringContaining('name and email') });
    // The identity has to be checked before a message is drafted, so that no draft is requested
    // for a commit that can't be made.
    expect(generateCommitDraft).not.toHaveBeenCalled();
    expect(await act('commit')).toMatchObject({ success: true });
    expect(await git('log', '-1', '--format=%an %ae')).toBe('Ada ada@example.com');
  });

  it('works while the cloud service is unavailable', async () => {
    // Loads the conversation once while the store still answers. The later replies can contain its
    // ID and title only because of this.
    await shell.call(ipc.gitActionViewRefresh, scope());
    fetchConversation.mockRejectedValue(new Error('fetch failed'));
    // `beforeEach` doesn't reset this mock, so without this line the later tests would get the
    // rejection, too.
    onTestFinished(() => void fetchConversation.mockImplementation(async () => stored));
    await write('new.txt');
    expect(await shell.call(ipc.gitActionViewRefresh, scope())).toMatchObject({
      snapshot: { commitDisabled: false },
      conversation: { id: 'c' },
    });
    expect(await act('commit')).toMatchObject({
      success: true,
      snapshot: { commitDisabled: true },
    });
    expect(generateCommitDraft.mock.lastCall?.[0]).toMatchObject({ conversation_title: 'Login' });
  });

  it('drafts a message from the file names if the diff is too long to read', async () => {
    // Writes 5,000,000 lines of 8 bytes, which is 40 MB, and the diff is even longer because each
    // line gets a `+`.
    await write('readme.md', 'changed\n'.repeat(5_000_000));
    expect(await act('commit')).toMatchObject({ success: true });
    // The text has to end with the file's name on its own line, in place of the diff.
    expect(generateCommitDraft).toHaveBeenCalledWith(
      expect.objectContaining({
        changed_files: ['readme.md'],
        diff: expect.stringMatching(/\nreadme.md$/),
      }),
    );
  });

  it('stops if the checked-out branch is not the one that the user saw', async () => {
    await write('new.txt');
    expect(await act('commit', { expectedBranch: 'other' })).toMatchObject({
      error: 'The checked-out branch changed from other to main.',
    });
    // Switches the branch while the message is being drafted. This checks that the branch is
    // compared again after the draft and before the commit, even if the request names no expected
    // branch.
    generateCommitDraft.mockImplementation(async () => {
      await git('checkout', '-qb', 'other');
      return { message: 'Drafted' };
    });
    expect(await act('commit')).toMatchObject({
      error: expect.stringContaining('changed from main to other. Git action stopped'),
    });
    // Only the commit from `makeRepository` exists, so neither attempt has committed anything.
    expect(await git('log', '--format=%s')).toBe('readme.md');
  });

  it('rejects pull request actions on unsupported hosts, and all actions in a collaborator’s chat', async () => {
    for (const operation of ['create-pr', 'merge-pr'] as const) {
      expect(await act(operation)).toMatchObject({ error: 'Unsupported Git action.' });
    }
    stored = { ...stored, access_role: 'collaborator' };
    // `toEqual` compares the whole reply, so it would fail if the reply also contained a snapshot
    // or a conversation.
    expect(await act('commit')).toEqual({
      success: false,
      error: 'Remote Git actions must use the runtime gateway.',
    });
    expect(await shell.call(ipc.gitActionViewRefresh, scope())).toMatchObject({
      snapshot: { canRunGitAction: false },
    });
  });
});

it('a git action creates and merges pull requests, and links them to the conversation', async () => {
  const pr: PullRequestInfo = { number: 7, url: 'u', state: 'OPEN', headBranch: 'main' };
  // `create` reports `main` as the base branch, although the conversation below asks for
  // `release`. The action has to notice the difference and explain it in its message.
  const pullRequests = {
    lookUp: vi.fn(async () => ({ success: true, observation: 'found' as const, pr })),
    readMergeState: vi.fn(async () => ({ success: true, canMerge: true })),
    create: vi.fn(async () => ({
      success: true as const,
      pr: { ...pr, baseBranch: 'main' },
      existing: false,
    })),
    merge: vi.fn(async () => ({
      success: true as const,
      pr: { ...pr, state: 'MERGED' },
      message: 'Merged PR #7.',
    })),
  };
  const binding: ConversationGitMetadata = {
    mode: 'worktree',
    branch: 'main',
    base_branch: 'release',
    updated_at: '',
    resolved_project_path: project,
    repo_root: project,
    worktree_path: project,
  };
  stored = { ...stored, metadata: { git: binding } };
  // The double cast allows a fake with only the methods that this test needs.
  start(pullRequests as Partial<PullRequestService> as PullRequestService);
  expect(await act('create-pr', { latestUserText: 'Add a login' })).toMatchObject({
    message: 'Created PR #7: u. Its base branch is main, because origin has no branch release.',
    conversation: { metadata: { pull_request: { number: 7, branch: 'main' } } },
  });
  expect(pullRequests.create).toHaveBeenCalledWith(
    project,
    expect.objectContaining({
      branch: 'main',
      baseBranch: 'release',
      latestUserText: 'Add a login',
    }),
  );
  // The conversation has no `project_id` yet, so there is no saved project whose repository could
  // permit the merge.
  expect(await act('merge-pr', { prNumber: '7' })).toMatchObject({
    error: 'The saved project repository is unavailable for this PR merge.',
  });
  stored = { ...stored, project_id: 'p' };
  expect(await act('merge-pr')).toMatchObject({ error: 'PR number is required to merge.' });
  expect(await act('merge-pr', { prNumber: '7' })).toMatchObject({
    message: 'Merged PR #7.',
    conversation: { metadata: { pull_request: { state: 'MERGED' } } },
  });
  // `start` has set `repository` to null, so this name shows that the project was registered again
  // before the merge. The merge gets the stored repository and not one from the request.
  expect(pullRequests.merge).toHaveBeenCalledWith(project, {
    number: 7,
    method: 'squash',
    authorizedRepository: 'ada/shop',
  });
});

it("a git action registers the project's repository with the cloud service before it creates a pull request", async () => {
  const pr: PullRequestInfo = { number: 7, url: 'u', state: 'OPEN', headBranch: 'main' };
  const create = vi.fn(async () => ({ success: true as const, pr, existing: false }));
  start({ create, lookUp: async () => null } as Partial<PullRequestService> as PullRequestService);
  stored = { ...stored, project_id: 'p' };
  // The mock is shared by all tests and isn't cleared in `beforeEach`, so calls from earlier tests
  // would be counted below.
  registerProjectAnew.mockClear();
  await act('create-pr');
  expect(registerProjectAnew).toHaveBeenCalledBefore(create);
  await act('create-pr');
  // The first action has stored `ada/shop`, so the second one has no reason to register the
  // project again.
  expect(registerProjectAnew).toHaveBeenCalledOnce();
  // The remote now names `ada/store` while `ada/shop` is stored. This mismatch has to cause the
  // second registration.
  await git('remote', 'add', 'origin', 'https://github.com/ada/store.git');
  await act('create-pr');
  expect(registerProjectAnew).toHaveBeenCalledTimes(2);
});

it("the git action view keeps showing the pull request of a branch while its host doesn't answer", async () => {
  const pr: PullRequestInfo = { number: 7, url: 'u', state: 'OPEN', headBranch: 'main' };
  const pullRequests = {
    // Looking up a pull request fails throughout this test, so the number 7 in the view can only
    // come from the reply of `create`.
    lookUp: async () => ({ success: false, error: 'Pull requests could not be loaded in time.' }),
    create: async () => ({ success: true as const, pr, existing: false }),
  };
  start(pullRequests as Partial<PullRequestService> as PullRequestService);
  const shown = { snapshot: { scopedPrInfo: { number: 7, state: 'OPEN' } } };
  expect(await act('create-pr')).toMatchObject(shown);
  expect(await shell.call(ipc.gitActionViewRefresh, scope())).toMatchObject(shown);
  // The remembered pull request belongs to `main`, so it must not be shown for another branch,
  // even though the lookup still fails.
  await git('checkout', '-qb', 'other');
  expect(await shell.call(ipc.gitActionViewRefresh, scope())).toMatchObject({
    snapshot: { scopedPrInfo: null },
  });
});

describe('git action view', () => {
  // Reads the messages that the first window has received. It is a function, because the list
  // grows while a test runs.
  const events = () =>
    (shell.windows.created[0]?.contents.sent ?? []).map(
      ({ args: [event] }) => event as GitActionViewEvent,
    );
  const last = () => events().at(-1);

  it('sends all changes to a panel until it unsubscribes', async () => {
    start();
    await shell.windows.created[0]?.contents.load('data:,');
    const subscribe = () => shell.call(ipc.gitActionViewSubscribe, scope());
    expect(await subscribe()).toEqual({ success: true, subscriptionId: 'git-action-view-1' });
    await eventually(() => expect(last()).toMatchObject({ publishState: { untracked: 0 } }));
    // The first event arrives before the state of the files is known. Committing is disabled until
    // then.
    expect(events()[0]).toMatchObject({ isReadingPublishState: true, commitDisabled: true });
    expect(events()).toContainEqual(
      expect.objectContaining({
        subscriptionId: 'git-action-view-1',
        conversation: expect.objectContaining({
          metadata: { git: expect.objectContaining({ branch: 'main' }) },
        }),
      }),
    );

    // Writes new content on each attempt. If the change of one attempt goes unnoticed, for example
    // because watching hasn't started yet, the next attempt causes another one.
    await eventually(async () => {
      await write('new.txt', String(Math.random()));
      expect(last()).toMatchObject({ commitDisabled: false, publishState: { untracked: 1 } });
    });
    // An event about changed files doesn't include the conversation's data, because the window may already have a newer
    // version of it.
    expect(last()?.conversation).toBeNull();
    await act('commit');
    await eventually(() => expect(last()).toMatchObject({ publishState: { hasChanges: false } }));
    await git('checkout', '-qb', 'other');
    await eventually(() => expect(last()).toMatchObject({ git: { branch: 'other' } }));

    // After the window gets the focus, at least two more events are expected: with a `count` of 5,
    // the list has to reach 7.
    const count = events().length;
    shell.windows.created[0]?.emit('focus');
    await eventually(() => expect(events().length).toBeGreaterThan(count + 1));
    await shell.call(ipc.gitActionViewUnsubscribe, 'git-action-view-1');
    // Taken after unsubscribing. Neither the new file nor the explicit refresh may add an event to
    // this number.
    const after = events().length;
    await write('late.txt');
    await shell.call(ipc.gitActionViewRefresh, scope());
    expect(events()).toHaveLength(after);
  });

  it("keeps a chat's saved worktree if the view is requested for the chat's previous folder", async () => {
    start();
    const own = join(folder, 'own');
    await git('worktree', 'add', '-q', '-b', 'own', own);
    await writeFile(join(own, 'new.txt'), 'new');
    // Describes a chat that has moved from `project` to its own worktree, while a panel may still
    // ask for the previous folder.
    const moved = {
      ...contextToMetadata(await buildLocalContext(own)),
      mode: 'worktree',
      worktree_path: own,
      repo_root: project,
    } as ConversationGitMetadata;
    stored = { id: 'c', metadata: { git: moved } };
    const look = (projectPath: string) =>
      shell.call(ipc.gitActionViewSnapshot, { conversationId: 'c', projectPath });
    expect(await look(project)).toMatchObject({ snapshot: { git: { branch: 'main' } } });
    // `own` isn't registered at the start, so this request depends on `authorizeProjectRoot`
    // accepting it.
    expect(await look(own)).toMatchObject({
      snapshot: { git: { branch: 'own' }, commitDisabled: false },
    });
    // Looking at the previous folder has shown `main`, but must not save it, because the chat
    // would then lose its worktree.
    expect(stored.metadata?.git?.branch).toBe('own');
  });

  it('reports a missing repository and a deleted folder', async () => {
    start();
    const look = () => shell.call(ipc.gitActionViewSnapshot, scope());
    const worktree = { ...contextToMetadata(await buildLocalContext(project)), mode: 'worktree' };
    stored = { id: 'c', metadata: { git: worktree as ConversationGitMetadata } };
    // Leaves the folder and its files in place, so that only the repository is missing. Deleting
    // the folder is tested separately below.
    await rename(join(project, '.git'), join(folder, 'git'));
    expect(await look()).toMatchObject({ snapshot: { notARepo: true, git: null } });
    expect(await act('commit')).toMatchObject({ error: 'Not a Git repository.' });
    await removeFolderWithRetries(project);
    // Git can't be asked in a deleted folder, so the view is expected to show the saved metadata
    // along with the error.
    expect(await look()).toMatchObject({
      snapshot: { errorCode: 'WORKTREE_MISSING', git: worktree },
    });
    expect(await act('push')).toMatchObject({ error: `Directory does not exist: ${project}` });
    // A failed look at the folder must not overwrite the saved metadata, since it is the only
    // record of where the worktree was.
    expect(updateConversationGitMetadata).not.toHaveBeenCalled();
  });
});

it('withConversationGitMetadataLock runs operations one after another, even after a failure', async () => {
  const steps: string[] = [];
  const step = (name: string) =>
    withConversationGitMetadataLock('c', async () => {
      // Each operation adds its name before and after a pause. If two of them overlapped, the list
      // would start with `a`, `b` instead of `a`, `a`.
      steps.push(name);
      await new Promise((resolve) => setTimeout(resolve, 5));
      steps.push(name);
      if (name === 'a') throw new Error(name);
    });
  // `a` fails on purpose. `allSettled` still waits for the others, which shows that the failure
  // doesn't block the lock.
  await Promise.allSettled([step('a'), step('b'), step('c')]);
  expect(steps).toEqual(['a', 'a', 'b', 'b', 'c', 'c']);
});

describe('withValidatedPersistedGitProjectBinding', () => {
  it('runs an operation only if the stored folder still belongs to the stored repository', async () => {
    const worktree = join(folder, 'worktree');
    await git('worktree', 'add', '-q', worktree);
    const other = join(folder, 'other');
    await mkdir(other);
    await makeRepository(other);
    // The worktree becomes an allowed root, but `other` doesn't. The last case below relies on
    // this.
    roots.push(readRealPathAndInode(worktree) as TrustedProjectRoot);
    const local = contextToMetadata(await buildLocalContext(project));
    const linked = {
      ...local,
      mode: 'worktree' as const,
      resolved_project_path: worktree,
      worktree_path: worktree,
    };
    // The operation returns the folder it receives, so `result` shows which folder it would have
    // worked in.
    const enter = (binding: ConversationGitMetadata | null) =>
      withValidatedPersistedGitProjectBinding(binding, roots, async (checkout) => checkout);
    expect(await enter(local)).toMatchObject({ projectPath: project, result: project });
    expect(await enter(linked)).toMatchObject({ projectPath: worktree });
    // Each case except null changes one field of a binding that was accepted above, so the error
    // can be attributed to that field. `other` is an existing repository, but `worktree` isn't one
    // of its worktrees.
    for (const [binding, error] of [
      [null, 'is incomplete'],
      [{ ...linked, worktree_path: join(folder, 'gone') }, 'Directory does not exist'],
      [{ ...local, repo_root: worktree }, 'does not match the registered project'],
      [{ ...linked, repo_root: join(folder, 'gone') }, 'no longer exists'],
      [{ ...linked, repo_root: other }, 'no longer belongs to the expected repository'],
      [{ ...local, resolved_project_path: other }, 'not registered'],
    ] as const) {
      expect(await enter(binding)).toMatchObject({ error: expect.stringContaining(error) });
    }
  });
});

describe('commit drafts and branch summaries', () => {
  const draft = () =>
    draftGitCommitMessageForProject(
      project,
      { branch: 'main', conversation_title: null, model_selection: null },
      { getAllowedProjectRoots: () => roots, generateCommitDraft },
    );

  it('send representative excerpts of a long diff to the model', async () => {
    await expect(draft()).rejects.toThrow('Enter a commit message or make changes');
    // Creates 40 files of 1,000 characters each, so the content alone has 40,000 characters and
    // exceeds the limit of 18,000. The names have two digits, so that `10` sorts first and `49`
    // last.
    for (let number = 10; number < 50; number += 1) await write(`${number}`, 'text\n'.repeat(200));
    expect(await draft()).toBe('Drafted');
    const { diff = '', changed_files = [] } = generateCommitDraft.mock.lastCall?.[0] ?? {};
    expect(diff.length).toBeLessThanOrEqual(18_000);
    expect(diff).toContain('+++ b/10');
    // The last file has to appear, too. Simply cutting off the diff at the limit would lose it.
    expect(diff).toContain('+++ b/49');
    expect(diff).toMatch(/\[Representative excerpts: 34 of 40 files; 6 file diffs omitted\]\n$/);
    // The list of names stays complete, although the text leaves out 6 of the 40 files.
    expect(changed_files).toHaveLength(40);
    // A draft that is empty after trimming counts as a failure and must not be returned as a
    // message.
    generateCommitDraft.mockResolvedValue({ message: ' ' });
    await expect(draft()).rejects.toThrow('Could not draft a commit message.');
  });

  it('compare the branch with its base on origin, on another remote, or in this repository', async () => {
    await git('checkout', '-qb', 'work');
    await commitFile(project, 'a.txt', 'a');
    // Makes the name `main` ambiguous. Git prefers tags to branches, so a comparison with plain
    // `main` would use the tag, which points to the latest commit, and find no commits. The full
    // name `refs/heads/main` avoids this.
    await git('tag', 'main');
    const summary = () => readBranchSummary(project, 'main', roots);
    expect(await summary()).toMatchObject({
      comparisonBaseRef: 'refs/heads/main',
      commits: ['a.txt'],
      changed_files: ['a.txt'],
    });
    // Points to the latest commit, so nothing is left to list. The empty list shows that the
    // remote's branch is preferred to the local one.
    await git('update-ref', 'refs/remotes/fork/main', 'HEAD');
    expect(await summary()).toMatchObject({ comparisonBaseRef: 'fork/main', commits: [] });
    await git('update-ref', 'refs/remotes/origin/main', 'main');
    expect(await summary()).toMatchObject({ comparisonBaseRef: 'origin/main' });
  });

  it("ignore the user's git settings for colors and signatures", async () => {
    const signer = join(project, '.git', 'signer');
    const signature = '-----BEGIN PGP SIGNATURE-----\n-----END PGP SIGNATURE-----';
    // Stands in for GnuPG: it reads the commit from stdin and discards it, reports success on
    // stderr, where git looks for the status line, and prints a signature. No key is needed for
    // this.
    const script = `#!/bin/sh\ncat > /dev/null\necho '[GNUPG:] SIG_CREATED D' >&2\necho '${signature}'`;
    await writeFile(signer, script, { mode: 0o755 });
    await git('config', 'gpg.program', signer);
    await git('checkout', '-qb', 'work');
    await commitFile(project, 'a.txt', 'a');
    await git('commit', '-q', '--amend', '-S', '-m', 'Signed');
    // The summary with the default settings, to compare with the one below. Signatures and color
    // codes in git's output would otherwise end up among the commits or file names.
    const before = await readBranchSummary(project, 'main', roots);
    expect(before).toMatchObject({ commits: ['Signed'], changed_files: ['a.txt'] });
    await git('config', 'log.showSignature', 'true');
    await git('config', 'color.ui', 'always');
    expect(await readBranchSummary(project, 'main', roots)).toEqual(before);
  });
});
