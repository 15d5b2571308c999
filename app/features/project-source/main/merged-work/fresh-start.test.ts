/*
 * Sends operations through the host operation router, with a real repository and a local test
 * service, to see where a chat works once its pull request is merged or closed, and which requests
 * may push or pull its branch. The service and the project are shared by all tests, while
 * `beforeEach` gives each test its own chat with a commit and an open pull request. The
 * conversation record lives in `stored`, which the router's services read and replace. Worktrees
 * pile up in the shared project, so tests compare them before and after instead of expecting a
 * fixed number.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import {
  HostActionActorRole,
  HostActionRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { runGit } from '../../../../../base/node/git/patient-git-fixture';
import {
  type HostedProject,
  openHostedProject,
} from '../../../../../local/cloud/git-host/git-host-fixture';
import {
  startTestService,
  type TestCaller,
  type TestService,
} from '../../../../../local/cloud/test-service';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { ConversationGitMetadata } from '../../contract/git-context';
import { manageCheckout } from '../custody/managed-checkout-fixture';
import {
  HostOperationRouter,
  type HostOperationServices,
} from '../host-actions/host-operation-router';
import { createHostServices } from '../host-actions/host-services-fixture';
import { infoOfManagedPr } from '../pull-requests/managed-pull-request';
import type { PullRequests } from '../workspace/observation/pull-requests';

let service: TestService;
let owner: TestCaller;
let project: HostedProject;
let place: { repository: string; url: string };
let git: HostedProject['git'];
let stored: ConversationRecord;
let services: HostOperationServices;
let router: HostOperationRouter;
/**
 * Read at each call of `readMergeState`, so a test can cut off the host after its pull request was
 * made.
 */
let isHostAway: boolean;

beforeAll(async () => {
  service = await startTestService();
  owner = await service.signIn('host');
  project = await openHostedProject(owner, 'shop');
  ({ git } = project);
  place = await manageCheckout(project);
  await project.commit('a.txt', 'first');
  // The pull requests name `main` as their base, so it has to be on the host before the first one
  // is created.
  await git('push', '--quiet', 'origin', 'main');
});
afterAll(async () => {
  await project.remove();
  await service.close();
});

/**
 * The only pull request method that the services get here; a call to another one would throw. A
 * host that is away is reported as an unsuccessful result, not as an exception.
 */
const readMergeState = async (_checkout: string, { number }: { number: number }) => {
  if (isHostAway) return { success: false, error: 'Away.' };
  const { body } = await project.ask(owner, { action: 'get', number });
  return { success: true, pr: infoOfManagedPr(body, place.repository) };
};

interface Answer extends Record<string, unknown> {
  error?: string;
  git: ConversationGitMetadata;
}

/**
 * An error outcome doesn't reject: its message becomes `error` on the answer, so tests match
 * failures and results in the same way.
 */
async function run(operationName: string, payload = {}): Promise<Answer> {
  const request = HostActionRequest.fromPartial({
    ...{ actionId: 'a', conversationId: 'c', operationName },
    ...{ actorUserId: 'host', actorRole: HostActionActorRole.HOST },
  });
  const { outcome } = await router.execute({ ...request, payload });
  const answer = outcome?.$case === 'result' ? outcome.result : { error: outcome?.error.message };
  return answer as Answer;
}
const ensure = () => run('project.ensure_coding_worktree');
const folderOf = ({ git: { resolved_project_path } }: Answer) => resolved_project_path;
const worktrees = () => readdir(`${project.work}-vostrel-worktrees`);

/** A chat whose agent has written a file, and the pull request that came of it. */
let folder: string;
let number: number;
/**
 * Numbers the files, as in `1.txt` and `2.txt`. Merged files stay on the shared main branch, and
 * one with the same name and content could leave a later test nothing to commit.
 */
let count = 0;
/**
 * Stays in the chat's first worktree, even after `ensure` has led the chat to another one.
 */
const inChat = (...args: string[]) => runGit(args, folder);

beforeEach(async () => {
  isHostAway = false;
  // Without git metadata the chat has no worktree yet, so the first `ensure` has to provide one.
  stored = { id: 'c', host_runtime: { workspace_path: project.work }, metadata: {} };
  services = createHostServices({
    registered: new Set([project.work]),
    read: () => stored,
    write: (next) => {
      stored = next;
    },
    pullRequests: { readMergeState } as Partial<PullRequests> as PullRequests,
  });
  router = new HostOperationRouter(services);
  folder = folderOf(await ensure());
  count += 1;
  await writeFile(join(folder, `${count}.txt`), 'new');
  await inChat('add', '--all');
  await inChat('commit', '-qm', 'Work');
  const branch = await inChat('branch', '--show-current');
  await inChat('push', '-q', 'origin', branch);
  const proposal = { action: 'create', head: branch, base: 'main', title: 'Work', body: '' };
  const { body } = await project.ask(owner, proposal);
  ({ number } = body);
  const link = { number, url: infoOfManagedPr(body, place.repository).url, state: 'OPEN', branch };
  // Keeps the metadata that `ensure` has just stored, since the branch and the worktree of the
  // chat are in it. The state remains OPEN here when a test merges on the host, so the router has
  // to ask there.
  stored = {
    ...stored,
    metadata: { ...stored.metadata, pull_request: { ...link, updated_at: '' } },
  };
});

const head = () => inChat('rev-parse', 'HEAD');
/**
 * A squash puts the work on main as a new commit. The chat's own commit is no ancestor of main
 * afterwards, so ancestry alone can't show that it was merged.
 */
const merge = async () => {
  const action = { action: 'merge', number, method: 'squash', expected_head: await head() };
  expect((await project.ask(owner, action)).status).toBe(200);
};
/** The host takes a pull request for closed whose branch is gone there. */
const close = () => inChat('push', '-q', '--delete', 'origin', stored.metadata?.git?.branch ?? '');

describe('a chat', () => {
  it('stays where it is while its pull request is open, also when nobody can be asked', async () => {
    expect(folderOf(await ensure())).toBe(folder);
    isHostAway = true;
    expect(folderOf(await ensure())).toBe(folder);
  });

  it('goes on from the merge, in one new worktree', async () => {
    await merge();
    const { conversations } = services;
    const { fetchConversationForPromptContext: read, updateConversationGitMetadata: write } =
      conversations;
    // The binding is stored, and nobody can say so.
    conversations.updateConversationGitMetadata = async (...args) => {
      // The write goes through before anything fails, and reading breaks only after it. The caller
      // gets an error although the new worktree is already bound to the chat.
      await write(...args);
      conversations.fetchConversationForPromptContext = async () => {
        throw new Error('Connection lost');
      };
      throw new Error('Connection lost');
    };
    // Counted before the failing call, because that call already makes the new worktree. The
    // second `ensure` must find it again: one more in total, not two.
    const before = (await worktrees()).length;
    expect(await ensure()).toMatchObject({ error: expect.stringContaining('could not confirm') });
    Object.assign(conversations, {
      fetchConversationForPromptContext: read,
      updateConversationGitMetadata: write,
    });

    const next = await ensure();
    expect(next.git).toMatchObject({ mode: 'worktree', base_branch: 'main' });
    expect(folderOf(next)).not.toBe(folder);
    expect(await worktrees()).toHaveLength(before + 1);
    expect(await readFile(join(folderOf(next), `${count}.txt`), 'utf8')).toBe('new');
    // `ls-remote` prints the commit, a tab and the name of the ref; only the commit is compared.
    const trunk = (await git('ls-remote', 'origin', 'refs/heads/main')).split('\t')[0];
    expect(await runGit(['rev-parse', 'HEAD'], folderOf(next))).toBe(trunk);
    // The chat is free for a new pull request, while the old one stays on record beside the
    // worktree it came from.
    expect(stored.metadata).toMatchObject({
      pull_request: null,
      worktrees: { items: [{ path: folder, pull_request: { number } }] },
    });
    expect(folderOf(await ensure())).toBe(folderOf(next));
  });

  it('begins anew after a pull request that was closed, too, and keeps the old branch', async () => {
    const old = await head();
    await close();
    const next = folderOf(await ensure());
    // The closed work never reached main, so a worktree that starts from there lacks its file.
    expect(await readdir(next)).not.toContain(`${count}.txt`);
    // `head` still reads the old worktree, whose branch must not have moved.
    expect(await head()).toBe(old);
  });

  // The changes are functions because `folder` is set only before each test, and `rewrite` and
  // `undoMemory` are declared further down. Each one runs after the merge, so without it the chat
  // would move on.
  it.each<[string, () => unknown, string]>([
    ['has changes', () => writeFile(join(folder, 'more.txt'), ''), 'has local changes'],
    ['is locked', () => git('worktree', 'lock', folder), 'a worktree lock'],
    ['has more commits', () => inChat('commit', '-q', '--allow-empty', '-m', 'x'), 'has commits'],
    ['is led to another repository', () => rewrite('elsewhere.test/'), 'is redirected'],
    [
      'has a second address',
      () => inChat('config', '--add', 'remote.origin.url', 'x'),
      'ambiguous',
    ],
    ['belongs to a host that is away', () => undoMemory(), 'could not be verified'],
  ])('is told why it cannot when the old worktree %s', async (_name, change, reason) => {
    // Worktrees share this file with the project, so a setting made from within the chat would
    // reach the later tests. Its old content is put back at the end.
    const settings = join(project.work, '.git/config');
    const before = await readFile(settings, 'utf8');
    await merge();
    await change();
    // Read after the change and before the attempt: a refusal must not leave a new worktree
    // behind.
    const made = await worktrees();
    expect(await ensure()).toMatchObject({ error: expect.stringContaining(reason) });
    expect(await worktrees()).toEqual(made);
    await writeFile(settings, before);
  });
  // Git then replaces the start of the project's address with another host whenever it uses the
  // remote, although the stored address stays the same.
  const rewrite = (to: string) => inChat('config', `url.https://${to}.insteadOf`, project.origin);
  // The record says that the pull request is merged, but the host can't confirm it. The record
  // alone must not be enough to leave the old worktree.
  const undoMemory = () => {
    isHostAway = true;
    Object.assign(stored.metadata?.pull_request ?? {}, { state: 'MERGED' });
  };
});

describe('the branch of a chat, for the cloud service', () => {
  // A function, because the branch differs from test to test and is known only once `beforeEach`
  // has run.
  const bound = () => ({
    ...{ postCodeAction: true, sourceStorageProvider: 'vostrel', managedRemoteUrl: place.url },
    expectedBranch: stored.metadata?.git?.branch,
  });

  it('is pushed, fetched and pulled where the service says', async () => {
    const first = await head();
    await inChat('commit', '-q', '--allow-empty', '-m', 'More');
    const second = await head();
    expect(await run('git.push', bound())).toMatchObject({ upstreamSet: true });
    // Takes the local branch back by one commit while the host keeps both. The fetch must then
    // report one commit behind without moving the branch, and the pull must bring it to the second
    // commit.
    await inChat('reset', '-q', '--hard', first);
    expect(await run('git.fetch', bound())).toMatchObject({ status: { behind: 1 } });
    expect(await head()).toBe(first);
    expect(await run('git.pull', bound())).toMatchObject({ status: { behind: 0 } });
    expect(await head()).toBe(second);
  });

  // Each case spoils one field of a request that is otherwise valid, so the expected message
  // belongs to that field.
  it.each([
    [{ postCodeAction: false }, 'destination and branch are required'],
    [{ expectedBranch: ' main' }, 'The checked-out branch changed.'],
    [{ sourceStorageProvider: 'github' }, 'does not match the authorized provider'],
    [{ managedRemoteUrl: '' }, 'no authorized Forge destination'],
    [{ managedRemoteUrl: 'https://elsewhere.test/a.git' }, 'differs from the authorized'],
  ])('stays as it is with %j', async (change, error) => {
    const answer = await run('git.pull', { ...bound(), ...change });
    expect(answer).toMatchObject({ error: expect.stringContaining(error) });
  });
});
