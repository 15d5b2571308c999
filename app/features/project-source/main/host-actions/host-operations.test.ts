/*
 * Drives a `HostOperationRouter` with real git commands in a temporary folder, while a variable
 * stands for the conversation record of the cloud service. `run` sends one request as the host and
 * flattens the response, so a test can compare results and errors alike. The folder of a
 * conversation comes from memory once it is bound, and otherwise from the stored record. `restart`
 * empties that memory, which is how the tests reach the second path. Within a test, the steps
 * build on the files, branches and bindings that earlier steps left behind, so their order
 * matters.
 */
import { chmod, mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import {
  HostActionActorRole,
  HostActionErrorCode,
  HostActionRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { FOLDER_GONE } from '../../../../../base/common/missing-folder-message';
import { findReasonCheckoutIsUnusable } from '../../../../../base/node/git';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import type { ConversationRecord } from '../../contract/conversation-record';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../project-fixture';
import type { GenerateCommitDraft } from '../workspace/actions/suggest-commit-message';
import { ConversationFolders } from '../workspace/conversation-folders';
import type { PullRequestService } from '../workspace/observation/pull-requests';
import { removeUserChangesFromWorktree } from '../workspace/own-work/remove-user-files';
import { findUserFilesUnchangedByChat } from '../workspace/own-work/user-files';
import { HostOperationRouter, type HostOperationServices } from './host-operation-router';
import { createHostOperationServices } from './host-services-fixture';

let folder: string;
let project: string;
/**
 * The folders that this computer allows as project roots. Tests clear it or add to it in order to
 * change what the router may open.
 */
let registered: Set<string>;
/**
 * The conversation as the cloud service holds it. Tests assign a new object here to change what
 * the router reads once the folder is no longer in memory.
 */
let stored: ConversationRecord;
let services: HostOperationServices;
let router: HostOperationRouter;
const generateCommitDraft = vi.fn<GenerateCommitDraft>();
/**
 * Runs in the project folder, not in a worktree. Commands for a worktree or a moved project have
 * to call `runGit` with that path.
 */
const git = (...args: string[]) => runGit(args, project);
const write = (name: string, text = name) => writeFile(join(project, name), text);

beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  await mkdir(project);
  await makeRepository(project);
  await setGitIdentity(project);
  registered = new Set([project]);
  // The metadata has no `git` entry, so the router takes the folder from `workspace_path` and
  // binds it if it is allowed. Tests that need the other branch of that lookup store a `git` entry
  // first.
  stored = {
    id: 'c',
    project_id: 'p',
    created_at: '2026-01-02',
    host_runtime: { workspace_path: project },
    metadata: {},
  };
  // The mock is shared by all tests of the file. Without the reset, recorded calls and unused
  // one-time implementations would carry over to the next test.
  generateCommitDraft.mockReset().mockResolvedValue({ message: 'Drafted' });
  services = createHostOperationServices({
    allowedFolders: registered,
    // Reads the variable on each call. If the record itself were passed, later assignments to
    // `stored` would have no effect.
    read: () => stored,
    write: (next) => {
      stored = next;
    },
  });
  services.generateCommitDraft = generateCommitDraft;
  restart();
});

/** Simulates a restart of the application, which deletes everything that was only in memory. */
const restart = () => {
  // The stored record, the allowed folders and the repositories remain. The next operation finds
  // no folder in memory and must work it out from the record again. The router is created anew
  // too, because its constructor builds the operations from the services.
  services.folders = new ConversationFolders();
  router = new HostOperationRouter(services);
};

/**
 * Holds either the fields of a result or a flattened error, whose `code` is the name of the enum
 * member and not its number.
 */
type Answer = Record<string, unknown> & { error?: string; code?: string };

async function run(operationName: string, payload = {}, conversationId = 'c'): Promise<Answer> {
  const request = HostActionRequest.fromPartial({
    actionId: 'a',
    conversationId,
    operationName,
    actorUserId: 'host',
    actorRole: HostActionActorRole.HOST,
  });
  // Adds the payload after `fromPartial`, so that the router gets the very values that the test
  // wrote, including loosely typed ones such as the length `'3'`.
  const { outcome } = await router.execute({ ...request, payload });
  if (outcome?.$case === 'result') return outcome.result ?? {};
  // A response without an outcome becomes an error with an empty message, so it doesn't look like
  // an empty result.
  const { code, message, safeDetails } = outcome?.error ?? { code: 0, message: '' };
  // Leaves `details` out if there are none, so that tests can compare the whole error with
  // `toEqual`.
  return {
    error: message,
    code: HostActionErrorCode[code],
    ...(safeDetails && { details: safeDetails }),
  };
}

describe('host operations', () => {
  it("are refused if the conversation or operation is unknown, or the folder isn't trusted", async () => {
    // The blank ID is refused before the operation is looked up. That is why the unknown name
    // `nothing` gives `INVALID_ARGUMENT` here and not `UNSUPPORTED_ACTION`.
    expect(await run('nothing', {}, ' ')).toMatchObject({ code: 'INVALID_ARGUMENT' });
    expect(await run('git.publish')).toEqual({
      error: 'Unsupported host operation: git.publish.',
      code: 'UNSUPPORTED_ACTION',
    });
    // Both requests above were refused before a folder was looked up, so nothing is bound yet. A
    // folder already in memory would be returned without asking for permission again.
    registered.clear();
    expect(await run('git.status')).toMatchObject({ code: 'INVALID_PATH' });
  });

  it('commit the changes only if they are the same as when they were inspected', async () => {
    await write('new.txt');
    await write('readme.md', 'changed');
    expect(await run('git.status')).toMatchObject({ untracked: 1, unstaged: 1 });
    expect(await run('git.diff_file', { filePath: './new.txt' })).toMatchObject({
      untracked: true,
    });
    expect(await run('git.diff_file', { filePath: '..' })).toMatchObject({
      code: 'INVALID_ARGUMENT',
    });
    // `git.diff_list` accepts the mode `committed`, but this operation doesn't. An unknown mode is
    // refused and not replaced by the default, which applies only to a missing or empty value.
    expect(await run('git.diff_status', { filePath: 'a', mode: 'committed' })).toMatchObject({
      error: 'Unsupported git diff mode.',
    });
    const inspection = await run('git.diff', { includeCommitSnapshot: true });
    expect(inspection).toMatchObject({ untrackedPaths: ['new.txt'], stagedDiff: '' });
    const commit = (payload = {}) =>
      run('git.commit', { expectedCommitSnapshot: inspection.commitSnapshot, ...payload });
    // Changes only the executable bit and not the content. Git records this bit, so the snapshot
    // must notice it too.
    await chmod(join(project, 'new.txt'), 0o755);
    expect(await commit({ message: 'All' })).toMatchObject({
      error: expect.stringContaining('changes moved since inspection'),
    });
    // Makes the files match the snapshot again, so that the next refusal can come only from the
    // wrong branch.
    await chmod(join(project, 'new.txt'), 0o644);
    expect(await commit({ message: 'All', expectedBranch: 'other' })).toMatchObject({
      error: 'The checked-out branch changed from other to main.',
    });
    // The argument of `expect` is awaited before HEAD is read, so the expected ID is that of the
    // new commit.
    expect(await commit({ message: ' All ' })).toMatchObject({
      commit: await git('rev-parse', 'HEAD'),
      status: { hasChanges: false },
    });
  });

  it('return no drafted commit message if the changes are modified in the meantime', async () => {
    await write('new.txt');
    // Changes the file while the message is being drafted. This applies to one call only, so the
    // second commit gets the default draft from `beforeEach` and succeeds.
    generateCommitDraft.mockImplementationOnce(async () => {
      await write('new.txt', 'changed meanwhile');
      return { message: 'Drafted' };
    });
    expect(await run('git.commit')).toMatchObject({
      error: expect.stringContaining('moved while the commit message was drafted'),
    });
    expect(await run('git.commit')).toMatchObject({ status: { hasChanges: false } });
    expect(generateCommitDraft.mock.lastCall?.[0]).toMatchObject({ funding_conversation_id: 'c' });
    // The commit above left no other changes, so the nested repository alone causes the refusal.
    // Git would add it as a link to a commit, without its files.
    await mkdir(join(project, 'inner'));
    await makeRepository(join(project, 'inner'));
    expect(await run('git.commit')).toMatchObject({
      error: expect.stringContaining('“inner” is a separate Git repository'),
    });
  });

  it('stage files, revert them and switch branches', async () => {
    await write('a.txt');
    expect(await run('git.stage_file', { filePath: 'a.txt' })).toEqual({ success: true });
    expect(await run('git.revert_file', { filePath: 'a.txt', mode: 'x' })).toMatchObject({
      error: 'Unsupported git revert mode.',
    });
    // Takes the file out of the index but leaves it on disk, where it counts as untracked. Only
    // then can the second call, with the mode `untracked`, delete it.
    await run('git.revert_file', { filePath: 'a.txt', mode: 'staged' });
    await run('git.revert_file', { filePath: 'a.txt', mode: 'untracked' });
    expect(await readdir(project)).not.toContain('a.txt');
    expect(await run('git.switch_branch', {})).toMatchObject({ error: 'Branch is required.' });
    // The current branch is `main` and not the expected `b`. The branch `c` doesn't exist either,
    // but the stale state is what gets reported.
    expect(await run('git.switch_branch', { expectedBranch: 'b', branch: 'c' })).toMatchObject({
      code: 'STALE_STATE',
    });
    expect(await run('git.switch_branch', { newBranch: 'b' })).toMatchObject({
      context: { branch: 'b' },
    });
    expect(await run('git.branches', { query: 'B' })).toMatchObject({ currentBranch: 'b' });
    expect(await run('git.action_view')).toMatchObject({ snapshot: { git: { branch: 'b' } } });
    // The new file was reverted above, so nothing is left to commit. Writing it again below
    // enables the commit in the view.
    expect(await run('git.action', { operation: 'commit' })).toMatchObject({
      error: 'There are no local changes to commit.',
    });
    await write('a.txt');
    expect(await run('git.action_view')).toMatchObject({ snapshot: { commitDisabled: false } });
  });

  it('push only to the repository that the cloud service has authorized', async () => {
    const push = (payload: object) => run('git.push', { expectedBranch: 'main', ...payload });
    const saving = { postCodeAction: true, sourceStorageProvider: 'github' };
    // The remote names Ada/Shop, while the request authorizes ada/other. The push has to be
    // refused by comparing them, before git contacts the remote.
    await git('remote', 'add', 'origin', 'https://github.com/Ada/Shop.git');
    const saveElsewhere = () => push({ ...saving, authorizedRepository: 'ada/other' });
    const unverified = { error: expect.stringContaining('destination cannot be verified') };
    expect(await saveElsewhere()).toMatchObject(unverified);
    // This setting doesn't exempt the checkout from the comparison, and it isn't enough for a push
    // with the provider `vostrel` either.
    await git('config', 'vostrel.managed', 'true');
    expect(await saveElsewhere()).toMatchObject(unverified);
    expect(await push({ sourceStorageProvider: 'vostrel' })).toMatchObject({
      error: expect.stringContaining('no verified managed checkout'),
    });
    const remote = join(folder, 'remote.git');
    // A bare repository on disk accepts pushes without a network. This last push names no storage
    // provider and needs no authorized repository.
    await runGit(['init', '-q', '--bare', remote], folder);
    await git('remote', 'set-url', 'origin', remote);
    expect(await push({})).toMatchObject({ upstreamSet: true, status: { ahead: 0 } });
  });

  it('push the base branch of the chat, even if another branch is the default', async () => {
    const remote = join(folder, 'remote.git');
    await runGit(['init', '-q', '--bare', remote], folder);
    await git('remote', 'add', 'origin', remote);
    await git('branch', 'develop');
    const place = {
      mode: 'local',
      resolved_project_path: project,
      repo_root: project,
      branch: 'main',
      base_branch: 'develop',
    };
    // Must be stored before the first operation. Once the folder is bound in memory, the router no
    // longer reads the record to find it.
    stored = { ...stored, metadata: { git: place } } as ConversationRecord;
    expect(await run('git.action', { operation: 'push-base' })).toMatchObject({
      message: 'Pushed develop.',
    });
    // Without the multiline flag, the anchors enclose the whole output. The pattern therefore
    // fails if `main` was pushed as well.
    expect(await git('ls-remote', 'origin')).toMatch(/^\w+\s+refs\/heads\/develop$/);
  });

  it('read a file in pieces, and fail if it changes in between', async () => {
    await write('a.txt', '0123456789');
    const facts = await run('project.file.stat', { filePath: 'a.txt' });
    const { mtimeMs } = await stat(join(project, 'a.txt'));
    // The file system can report fractions of a millisecond, but the operation returns whole ones.
    // The value is sent back below as `expectedModifiedAt`, so both sides must cut it the same
    // way.
    expect(facts).toEqual({ size: 10, modifiedAt: Math.trunc(mtimeMs) });
    const read = (payload: object) =>
      run('project.file.read_chunk', { filePath: 'a.txt', ...payload });
    // Offset 4 and length 3 select the bytes 4 to 6 of `0123456789`, which are `456`. The piece
    // ends at 7, before the size of 10, so the file isn't complete yet.
    const piece = {
      expectedSize: 10,
      expectedModifiedAt: facts.modifiedAt,
      offset: 4,
      length: '3',
    };
    expect(await read(piece)).toMatchObject({
      dataBase64: Buffer.from('456').toString('base64'),
      complete: false,
    });
    // An offset equal to the size is a valid end of file and gives an empty last piece. The next
    // offset, 11, is an error.
    expect(await read({ offset: 10 })).toMatchObject({ bytesRead: 0, complete: true });
    expect(await read({ offset: 11 })).toMatchObject({ error: 'offset exceeds file size.' });
    // The length itself is checked, and not shortened to the 10 bytes that the file has.
    expect(await read({ length: 524_289 })).toMatchObject({ code: 'INVALID_ARGUMENT' });
    expect(await read({ offset: -1 })).toMatchObject({
      error: 'offset must be a non-negative integer.',
    });
    // The file has 10 bytes, not 9. Refusing the read prevents a caller from joining pieces of two
    // different versions.
    expect(await read({ expectedSize: 9 })).toMatchObject({ code: 'STALE_STATE' });
    expect(await read({ filePath: '.git' })).toMatchObject({
      error: 'Path is not a file',
      details: 'EISDIR',
    });
  });
});

describe('a conversation whose agent is about to change files', () => {
  // The cast holds only if the operation succeeds. An error has no `git`, so tests that expect one
  // must look at the answer itself.
  const ensure = async () => (await run('project.ensure_coding_worktree')) as Answer & Placed;
  interface Placed {
    git: {
      mode: string;
      resolved_project_path: string;
      branch: string;
      base_branch: string | null;
    };
  }
  // The worktrees lie in a folder next to the project, which doesn't exist until the first one is
  // made. A missing folder therefore counts as no worktrees.
  const worktrees = () => readdir(`${project}-vostrel-worktrees`).catch(() => []);

  it('gets a worktree if it would work on the main branch, and then stays in that worktree', async () => {
    await write('mine.txt');
    const before = await git('status', '--porcelain');
    const { git: place } = await ensure();
    expect(place).toMatchObject({ mode: 'worktree', base_branch: 'main' });
    expect(await readFile(join(place.resolved_project_path, 'mine.txt'), 'utf8')).toBe('mine.txt');
    // The uncommitted file was copied and not moved, so the user's own folder has the same status
    // as before.
    expect(await git('status', '--porcelain')).toBe(before);
    // Asks once with the folder still in memory and once from the stored record. Both must lead to
    // the same branch.
    for (const again of [() => {}, restart]) {
      again();
      expect((await ensure()).git).toMatchObject({ branch: place.branch });
    }
    expect(await worktrees()).toHaveLength(1);
  });

  // Writes the references that git keeps for a remote's default branch, so no remote is needed.
  // The branch reference comes first, because `HEAD` points to it.
  const onOrigin = async (name: string) => {
    await git('update-ref', `refs/remotes/origin/${name}`, 'HEAD');
    await git('symbolic-ref', 'refs/remotes/origin/HEAD', `refs/remotes/origin/${name}`);
  };

  // Each entry has the text for the title, the preparation and the expected base branch. The base
  // is the branch that the folder is on, or `main` if HEAD is detached. The preparations are
  // functions because the project exists only once `beforeEach` has run.
  const PLACES: [string, () => unknown, string][] = [
    ['the only branch', () => git('branch', '-m', 'production'), 'production'],
    [
      'the default branch of origin',
      async () => {
        await git('checkout', '-qb', 'next');
        await onOrigin('next');
      },
      'next',
    ],
    ['no branch', () => git('checkout', '-q', '--detach'), 'main'],
    ['a feature branch', () => git('checkout', '-qb', 'feature'), 'feature'],
    [
      'a feature branch on which the chat has worked in the folder itself',
      async () => {
        await git('checkout', '-qb', 'feature');
        await run('project.manage_conversation_worktree', { path: project });
        const pr = { number: 7, url: 'u', state: 'OPEN', branch: 'earlier', updated_at: '' };
        // Added after the folder was selected, so that spreading the metadata keeps that
        // selection. The pull request belongs to another branch, `earlier`.
        stored = { ...stored, metadata: { ...stored.metadata, pull_request: pr } };
      },
      'feature',
    ],
  ];

  it.each(PLACES)(
    'gets a worktree if the project folder is on %s',
    async (_place, prepare, base) => {
      await prepare();
      await write('mine.txt');
      const { git: place } = await ensure();
      expect(place).toMatchObject({ mode: 'worktree', base_branch: base });
      expect(stored.metadata?.git).toMatchObject({ mode: 'worktree' });
      expect(await readdir(place.resolved_project_path)).toContain('mine.txt');
      restart();
      expect((await ensure()).git).toMatchObject({ branch: place.branch });
    },
  );

  it('stays in its worktree if its agent creates another branch there, but not if it switches to the main branch', async () => {
    // Moves the project folder off `main`. Git refuses to check out a branch in two worktrees, so
    // the switch to `main` below would fail otherwise.
    await git('checkout', '-qb', 'feature');
    const { resolved_project_path: worktree } = (await ensure()).git;
    const stays = async () => (await ensure()).git.resolved_project_path === worktree;
    await runGit(['switch', '-qc', 'fix/login'], worktree);
    expect(await stays()).toBe(true);
    await runGit(['switch', '-q', 'main'], worktree);
    expect(await stays()).toBe(false);
  });

  it('gets a worktree next to a checkout of a bare repository', async () => {
    await git('branch', '-m', 'production');
    const [bare, checkout] = [join(folder, 'shop.git'), join(folder, 'checkout')];
    await runGit(['clone', '-q', '--bare', project, bare], folder);
    // The checkout's git data lies in `shop.git`, outside the checkout. Only the checkout is
    // allowed below, so new worktrees must be named after it and not after the bare repository.
    await runGit(['--git-dir=.', 'worktree', 'add', '-q', checkout, 'production'], bare);
    registered.clear();
    registered.add(checkout);
    stored = { ...stored, host_runtime: { workspace_path: checkout } };
    const { git: place } = await ensure();
    expect(place).toMatchObject({ mode: 'worktree', base_branch: 'production' });
    expect(place.resolved_project_path).toContain('checkout-vostrel-worktrees');
    restart();
    expect((await ensure()).git).toMatchObject({ branch: place.branch });
    // Deletes the folder without telling git, so the branch remains and the worktree can be
    // restored from it.
    await rm(place.resolved_project_path, { recursive: true });
    expect((await ensure()).git).toMatchObject({ branch: place.branch });
  });

  it('gets a worktree in a repository without a commit, and can show changes and commit there', async () => {
    await rm(join(project, '.git'), { recursive: true });
    await git('init', '-q', '-b', 'main');
    await setGitIdentity(project);
    await write('.env');
    const ofUser = join(folder, 'settings');
    // Git reads the user's global ignore file from `git/ignore` in this folder. The test thus gets
    // its own rules and leaves the real ones alone.
    vi.stubEnv('XDG_CONFIG_HOME', ofUser);
    onTestFinished(() => void vi.unstubAllEnvs());
    await mkdir(join(ofUser, 'git'), { recursive: true });
    await writeFile(join(ofUser, 'git/ignore'), 'private-*\n');
    await write('private-notes.md');
    const { git: place } = await ensure();
    expect(place).toMatchObject({ mode: 'worktree', base_branch: 'main' });
    // Vostrel's first commit contains everything except secrets and the files that the user ignores globally. Its ID is
    // recorded, so that it doesn't count as the user's own commit.
    expect(await git('ls-tree', '-r', '--name-only', 'main')).toBe('readme.md');
    expect(await git('status', '--porcelain')).toBe('?? .env');
    expect(await git('config', 'vostrel.starterBaseline')).toBe(await git('rev-parse', 'main'));
    // `rm` fails for a missing file, so this also shows that `.env` was copied into the worktree.
    // Once it is gone, `work.txt` is the only change, as the lists below require.
    await rm(join(place.resolved_project_path, '.env'));
    await writeFile(join(place.resolved_project_path, 'work.txt'), 'done');
    const list = async (mode: string) => run('git.diff_list', { mode });
    const listed = [expect.objectContaining({ path: 'work.txt' })];
    expect(await list('unstaged')).toMatchObject({ files: listed });
    expect(await list('committed')).toMatchObject({ files: [] });
    expect(await run('git.diff')).toMatchObject({ untrackedPaths: ['work.txt'] });
    expect(await run('git.commit', { message: 'First' })).toMatchObject({
      status: { hasChanges: false, hasHead: true },
    });
    expect(await list('committed')).toMatchObject({ files: listed });
    expect(await run('git.diff', { mode: 'committed' })).toMatchObject({
      diff: expect.stringContaining('+done'),
    });
    expect((await ensure()).git).toMatchObject({ branch: place.branch });
  });

  it('works in the project folder itself if this folder has no git repository', async () => {
    await rm(join(project, '.git'), { recursive: true });
    expect((await ensure()).git).toMatchObject({ mode: 'local', resolved_project_path: project });
    // Nothing is stored about git, so later lookups keep taking the folder from `workspace_path`.
    expect(stored.metadata).toEqual({});
  });

  it("keeps its new worktree if the connection is lost after the cloud service has saved the worktree's path", async () => {
    const { updateConversationGitMetadata } = services.conversations;
    // Saves first and fails afterwards. The error alone doesn't tell whether the worktree was
    // stored, and removing it would leave the record pointing to a missing folder.
    services.conversations.updateConversationGitMetadata = async (...args) => {
      await updateConversationGitMetadata(...args);
      throw new Error('Connection lost');
    };
    expect((await ensure()).git.mode).toBe('worktree');
    expect(await worktrees()).toHaveLength(1);
  });

  it('leaves no worktree behind if the cloud service refuses to store it', async () => {
    services.conversations.updateConversationGitMetadata = async () => {
      throw new Error('Not yours.');
    };
    expect(await ensure()).toMatchObject({ error: 'Not yours.' });
    // The refusal has to undo each step: the worktree, its branch, the permission for its folder
    // and the binding in memory.
    expect(await worktrees()).toEqual([]);
    expect(await git('branch', '--list', 'vostrel/*')).toBe('');
    expect([...registered]).toEqual([project]);
    expect(services.folders.find('c')).toBe(project);
  });

  it.each([
    ['stored', true],
    ['not stored', false],
  ])(
    'gets only one worktree, even if the connection is lost while the cloud service stores it (%s)',
    async (_, isStored) => {
      const { conversations } = services;
      const { fetchConversationForPromptContext, updateConversationGitMetadata } = conversations;
      conversations.updateConversationGitMetadata = async (...args) => {
        if (isStored) await updateConversationGitMetadata(...args);
        // Reading fails only after saving was tried, because the operation must first read the
        // record to find the folder. After that, it can't check what was stored.
        conversations.fetchConversationForPromptContext = async () => {
          throw new Error('Connection lost');
        };
        throw new Error('Connection lost');
      };
      expect(await ensure()).toMatchObject({ error: expect.stringContaining('could not confirm') });
      Object.assign(conversations, {
        fetchConversationForPromptContext,
        updateConversationGitMetadata,
      });
      expect((await ensure()).git.mode).toBe('worktree');
      expect(await worktrees()).toHaveLength(1);
    },
  );

  it('recreates its deleted worktree from its own branch, or from the base branch if its own branch was deleted', async () => {
    const { git: place } = await ensure();
    const { resolved_project_path: path, branch } = place;
    await commitFile(path, 'work.txt', 'done');
    await rm(path, { recursive: true });
    // The folder is gone, so the router refuses this operation. Only
    // `project.ensure_coding_worktree` may run without it.
    expect(await run('git.status')).toMatchObject({ code: 'INVALID_PATH' });
    expect((await ensure()).git).toMatchObject({ branch, resolved_project_path: path });
    expect(await readdir(path)).toContain('work.txt');

    await rm(path, { recursive: true });
    // Puts an ordinary folder in the worktree's place. It must be left alone, so the worktree is
    // restored next to it with the suffix `-2`.
    await mkdir(join(path, '.next'), { recursive: true });
    const { git: beside } = await ensure();
    expect(beside).toMatchObject({ branch, resolved_project_path: `${path}-2` });
    expect(await readdir(beside.resolved_project_path)).toContain('work.txt');
    expect(await readdir(path)).toEqual(['.next']);
    // The space after the path keeps the check from matching the new path, which begins with the
    // old one.
    expect(await git('worktree', 'list')).not.toContain(`${path} `);

    // Brings the work into `main`, so that it outlives the branch. The worktree must be removed
    // next, because git doesn't delete a branch that is checked out.
    await git('merge', '-q', branch);
    await git('worktree', 'remove', beside.resolved_project_path);
    await git('branch', '-D', branch);
    restart();
    const { git: next } = await ensure();
    expect(next).toMatchObject({ mode: 'worktree', base_branch: 'main' });
    expect(next.branch).not.toBe(branch);
    expect(await readdir(next.resolved_project_path)).toContain('work.txt');
    expect(await git('status', '--porcelain', '--branch')).toBe('## main');

    await commitFile(next.resolved_project_path, 'more.txt', 'more');
    await rm(next.resolved_project_path, { recursive: true });
    // Makes git forget the missing worktree, which frees its branch for the switch in the project
    // folder. The conversation then needs a new branch, but one that contains the earlier work.
    await git('worktree', 'prune');
    await git('switch', '-q', next.branch);
    const { git: last } = await ensure();
    expect(last.branch).not.toBe(next.branch);
    expect(await readdir(last.resolved_project_path)).toContain('more.txt');
  });

  it('keeps its worktree and its record of copied changes when the project folder is renamed', async () => {
    await write('mine.txt');
    const { git: place } = await ensure();
    const { resolved_project_path: path } = place;
    const moved = join(folder, 'store');
    await rename(project, moved);
    // Renaming the project breaks the link from the worktree to its repository, and this command
    // renews it. It runs in the new folder because the old path no longer exists.
    await runGit(['worktree', 'repair', path], moved);
    stored = { ...stored, metadata: { git: { ...place, repo_root: moved } as never } };
    restart();
    expect(await ensure()).toMatchObject({
      git: { resolved_project_path: path, repo_root: moved },
      note: expect.stringContaining('mine.txt'),
    });
    expect(
      await removeUserChangesFromWorktree(path, await findUserFilesUnchangedByChat(path)),
    ).toEqual([]);
  });

  it('gets a new worktree if the project was deleted and restored from a backup', async () => {
    const { git: place } = await ensure();
    const backup = join(folder, 'backup.git');
    await git('clone', '-q', '--bare', project, backup);
    await rm(project, { recursive: true });
    // The restored repository has the same path but doesn't know the old worktree, whose folder
    // still exists and points to deleted git data.
    await runGit(['clone', '-q', backup, project], folder);
    // Returns the folder that it was given, which shows where the router runs a pull request read.
    // With an unusable worktree, that is the project folder.
    const list = async (root: string) => ({ root });
    const pullRequests = { list } as unknown as PullRequestService;
    vi.spyOn(services.gitContextService, 'pullRequests', 'get').mockReturnValue(pullRequests);
    restart();
    expect(await run('repository.pr.list', { numbers: [1] })).toMatchObject({ root: project });
    for (const again of [restart, restart]) {
      again();
      const { git: next } = await ensure();
      expect(next).toMatchObject({ mode: 'worktree', base_branch: 'main' });
      expect(next.resolved_project_path).not.toBe(place.resolved_project_path);
    }
    // One is the unusable worktree from before the restore, the other its replacement. The second
    // restart reused the replacement.
    expect(await worktrees()).toHaveLength(2);
    // Now the project folder is missing as well, so a pull request read has no folder to fall back
    // on.
    await rename(project, `${project}-moved`);
    const left = String(stored.metadata?.git?.resolved_project_path);
    expect(findReasonCheckoutIsUnusable(left)).toBe(FOLDER_GONE);
    for (const again of [() => {}, restart]) {
      again();
      expect(await run('repository.pr.list', { numbers: [1] })).toEqual({
        code: 'INVALID_PATH',
        error: FOLDER_GONE,
      });
    }
  });

  it("can't use another repository, even if its stored data names one", async () => {
    const other = join(folder, 'other');
    await mkdir(other);
    await makeRepository(other);
    const refusal = { error: 'The checkout belongs to a different project repository.' };
    expect(await run('project.manage_conversation_worktree', { path: other })).toMatchObject({
      ...refusal,
      code: 'INVALID_ARGUMENT',
    });
    expect(await run('git.status', { workspacePath: other })).toMatchObject(refusal);
    const { git: place } = await ensure();
    stored = {
      ...stored,
      metadata: { git: { ...stored.metadata?.git, repo_root: other } as never },
    };
    // Without the restart, the folder in memory would be used and the altered record would not be
    // read.
    restart();
    expect(await ensure()).toMatchObject({ code: 'INVALID_PATH' });
    expect(place.mode).toBe('worktree');
  });

  it('gets an error with the reason if git refuses to work in its folder', async () => {
    stored = { ...stored, metadata: { git: { mode: 'local', repo_root: project } as never } };
    // Git's own test variable, which makes it treat the repository as owned by somebody else. The
    // stored `git` entry matters too, because only that path asks git for the reason.
    vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
    onTestFinished(() => void vi.unstubAllEnvs());
    expect(await ensure()).toMatchObject({
      error: expect.stringContaining('belongs to another user of this computer'),
    });
  });

  it('keeps a list of its former worktrees and their pull requests', async () => {
    const { git: place } = await ensure();
    const pr = { number: 7, url: 'u', state: 'OPEN', branch: place.branch, updated_at: '' };
    stored = { ...stored, metadata: { ...stored.metadata, pull_request: pr } };
    const select = (path: string) => run('project.manage_conversation_worktree', { path });
    expect(await select(project)).toMatchObject({ git: { mode: 'local', branch: 'main' } });
    // The pull request moves with the worktree to which it belongs, and the project folder starts
    // without one.
    expect(stored.metadata).toMatchObject({
      pull_request: null,
      worktrees: {
        selected_id: null,
        items: [{ path: place.resolved_project_path, pull_request: pr }],
      },
    });
    const text = 'ü'.repeat(3000);
    const other = { ...pr, branch: 'main' };
    stored = { ...stored, metadata: { ...stored.metadata, pull_request: other, text } };
    expect(await select(place.resolved_project_path)).toMatchObject({
      error: expect.stringContaining('exceeds the 16 KB metadata limit'),
    });
    // A selection that can't be stored must not change the folder in memory either.
    expect(services.folders.find('c')).toBe(project);
  });

  it("gets a worktree without the host user's uncommitted files if a collaborator owns the conversation", async () => {
    await write('mine.txt');
    const provision = (payload: object) =>
      run('project.provision_worktree', { projectPath: project, projectId: 'p', ...payload });
    expect(await provision({})).toMatchObject({ error: 'checkoutId is required.' });
    const made = await provision({ checkoutId: 'k' });
    expect(made).toMatchObject({ workspace_repo_root: project, base_branch: 'main' });
    // In a linked worktree, `.git` is a file that points to the repository. Sorting is needed
    // because `readdir` promises no order.
    expect((await readdir(String(made.workspace_path))).sort()).toEqual(['.git', 'readme.md']);
    await commitFile(String(made.workspace_path), 'a.txt', 'a');
  });
});
