/*
 * Tests the backup service with fakes for the cloud client, the checkpoint, the push and the
 * clock. The variables below are shared by the fakes and the tests, and are reset before each
 * test. The fakes read them when they are called, so a test can move the clock or change the
 * account while a service exists. Tests then compare the reported states, the waits and the calls
 * that reached the fakes.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { withProjectGitLock } from '../../../../../base/node/git';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import type { ManagedCustodyState } from '../../contract/custody';
import { createTemporaryFolder } from '../project-fixture';
import { UserHistoryError } from '../publishing/initialize-managed-checkout';
import type {
  CheckpointRequest,
  CheckpointResult,
} from '../workspace/checkpoints/create-checkpoint';
import type { BackupInput } from './back-up-folder';
import { ForgeCustodyService, type ForgeCustodyServiceOptions } from './custody-service';
import type { ForgeMintFailure, ForgeWriteToken } from './forge-custody-client';
import type { CheckpointPushOutcome } from './push-checkpoint';

const PROJECT = 'proj_0123456789ab';
const pushBaseUrl = 'https://127.0.0.1:4711';
const HOUR_MS = 3_600_000;

let now: number;
let account: string | null;
let input: BackupInput;
let states: ManagedCustodyState[];
let waits: number[];
let commits: number;

/**
 * Successive calls return different commits but the same tree, which stands for unchanged files. A
 * test that needs another push has to pass a different `tree`.
 */
const written = (more: Partial<CheckpointResult> = {}): CheckpointResult => ({
  commit: `commit-${++commits}`,
  tree: 'tree',
  parent: null,
  excluded: [],
  conflicted: false,
  pruneError: null,
  ...more,
});
/**
 * The lifetime counts from `now` at the moment of the call, so a token made before the clock moves
 * keeps its earlier expiry.
 */
const token = (lifeMs = HOUR_MS): ForgeWriteToken => ({
  token: 'secret',
  expiresAt: now + lifeMs,
  pushBaseUrl,
  certificate: null,
});

beforeEach(async () => {
  // The clock starts at 1000, which is why the first backup is expected to have `at: 1000`.
  [now, account, states, waits, commits] = [1000, 'ada', [], [], 0];
  const projectPath = await createTemporaryFolder(onTestFinished);
  input = { projectId: PROJECT, projectPath, identity: { name: 'V', email: 'v@x' } };
  // Keeps the errors that these tests provoke out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
});

/**
 * `more` is applied last and replaces whole options. If it contains `client`, `checkpoint` or
 * `push`, the returned fake of that option is no longer used by the service.
 */
function build(more: Partial<ForgeCustodyServiceOptions> = {}) {
  const capability = { enabled: true, pushBaseUrl, certificate: null };
  const fakes = {
    mintWrite: vi.fn(async (): Promise<ForgeWriteToken | ForgeMintFailure> => token()),
    refreshCapability: vi.fn(async () => capability),
    checkpoint: vi.fn(async (_request: CheckpointRequest) => written()),
    push: vi.fn(
      async ({ sha }: { sha: string; ref: string }): Promise<CheckpointPushOutcome> => ({
        status: 'pushed',
        sha,
      }),
    ),
  };
  const service = new ForgeCustodyService({
    client: fakes,
    // Reads `account` on each call, so that a test can switch accounts in the middle of a backup.
    getAuth: () => (account ? { accessToken: 'token', accountId: account } : null),
    checkpointRepositoryPath: async (accountId, projectId) => `/${accountId}/${projectId}`,
    onState: (_projectId, state) => void states.push(state),
    checkpoint: fakes.checkpoint,
    push: fakes.push,
    now: () => now,
    // Moves the clock instead of sleeping, so the service finds that the time has passed and the
    // test doesn't take longer.
    wait: async (ms) => {
      waits.push(ms);
      now += ms;
    },
    ...more,
  });
  return { ...fakes, service };
}

describe('a backup', () => {
  it('reports its state, and is not sent if the host already has the files', async () => {
    const { service, push, checkpoint } = build();
    checkpoint.mockResolvedValue(written({ excluded: [{ path: '.env', reason: 'sensitive' }] }));
    expect(service.stateFor(PROJECT)).toEqual({ kind: 'idle' });
    await service.requestBackup(input);
    const done = { kind: 'backed-up', at: 1000, excluded: 1 };
    expect(states).toEqual([{ kind: 'working' }, done]);
    // An hour is far more than the minimum time between backups, so no wait gets in the way.
    now += HOUR_MS;
    const nested = { path: 'lib', reason: 'nested-repository' as const };
    checkpoint.mockResolvedValue(
      written({ excluded: [{ path: '.env', reason: 'sensitive' }, nested] }),
    );
    await service.requestBackup(input);
    // The number of excluded files is updated although nothing is sent. `at` stays 1000 an hour
    // later, so it tells when files were last sent, not when they were last compared.
    expect(states.slice(2)).toEqual([
      { kind: 'working', lastBackedUpAt: 1000 },
      { ...done, excluded: 2 },
    ]);
    expect(push).toHaveBeenCalledTimes(1);

    // The changed tree below makes a push necessary; with the old tree, this answer would never be
    // used.
    push.mockResolvedValueOnce({ status: 'unreachable' });
    checkpoint.mockResolvedValue(written({ tree: 'other' }));
    now += HOUR_MS;
    await service.requestBackup(input);
    expect(service.stateFor(PROJECT)).toEqual({
      kind: 'failed',
      reason: 'offline',
      willRetry: true,
      lastBackedUpAt: 1000,
    });
    now += HOUR_MS;
    await service.requestBackup(input);
    // The failed push must not count as sent. The same tree is therefore pushed again, as the
    // third call after the first backup and the failure.
    expect(push).toHaveBeenCalledTimes(3);
  });

  it('combines requests that arrive while another backup runs, and waits a minimum time between backups', async () => {
    const { service, checkpoint } = build();
    const requests = ['a', 'b', 'c', 'd'].map((name) =>
      service.requestBackup({ ...input, identity: { name, email: name } }),
    );
    await Promise.all(requests);
    const names = () => checkpoint.mock.calls.map(([{ identity }]) => identity.name);
    // `b` and `c` are dropped in favor of `d`, so one further backup runs with the latest input.
    expect(names()).toEqual(['a', 'd']);
    now += 500;
    await service.requestBackup(input);
    expect(names()).toEqual(['a', 'd', 'V']);
    // The minimum time is 2000 ms, of which 500 have passed. The backup for `d` added no wait of
    // its own.
    expect(waits).toEqual([1500]);
    // The clock is set back.
    now -= HOUR_MS;
    await service.requestBackup(input);
    // The last backup now seems to lie in the future. The wait is limited to the full 2000 ms
    // instead of growing by an hour.
    expect(waits).toEqual([1500, 2000]);
  });

  it('includes the worktrees of chats, and saves each of them independently', async () => {
    const initializeCheckout = vi.fn(async () => ({ sendMain: async () => {} }));
    const { service, checkpoint, push } = build({ initializeCheckout });
    // Both chats use the same folder, because the fake checkpoint tells them apart by `ref` alone.
    const chats = ['one', 'two'].map((id) => [id, input.projectPath] as const);
    const folders = { ...input, findChats: async () => new Map(chats) };
    const ofOne = 'refs/vostrel/chats/one';
    checkpoint.mockImplementation(async ({ ref }) => {
      if (ref === ofOne) throw new Error('No space left');
      // Uses the ref as the tree, so that the project and the chats have different contents, which
      // stay the same in the next backup.
      return written({ tree: ref });
    });
    await service.requestBackup(folders);
    const sent = () => push.mock.calls.map(([{ ref }]) => ref);
    // The failure of the first chat stops neither the project's own push nor that of the second
    // chat, but the state still reports it.
    expect(sent()).toEqual(['refs/vostrel/checkpoints', 'refs/vostrel/chats/two']);
    expect(service.stateFor(PROJECT)).toMatchObject({ reason: 'checkpoint', willRetry: true });

    // A conflict in a chat's worktree doesn't prevent its backup, whereas the same result for the
    // project folder is reported as a failure in the table below.
    checkpoint.mockImplementation(async ({ ref }) =>
      written({ tree: ref, conflicted: ref === ofOne }),
    );
    now += HOUR_MS;
    await service.requestBackup(folders);
    // The other two trees were already sent, so only the chat that failed before is pushed.
    expect(sent().slice(2)).toEqual([ofOne]);
    expect(service.stateFor(PROJECT)).toMatchObject({ kind: 'backed-up' });
    expect(initializeCheckout).toHaveBeenCalledTimes(1);

    now += HOUR_MS;
    await service.requestBackup({ ...input, findChats: () => Promise.reject(new Error('Away')) });
    expect(service.stateFor(PROJECT)).toMatchObject({ reason: 'mint', willRetry: true });
  });

  it('reconnects a project folder that no longer has a repository on Vostrel Git, even if no files have changed', async () => {
    // Takes the project's git lock itself, so the backup can only finish if the lock can be
    // acquired when `sendMain` is called.
    const sendMain = () => withProjectGitLock(input.projectPath, async () => {});
    const initializeCheckout = vi.fn(async () => ({ sendMain }));
    const { service } = build({ initializeCheckout });
    const git = (...args: string[]) => runGit(args, input.projectPath);
    await git('init', '-q');
    await service.requestBackup(input);
    await service.requestBackup(input);
    expect(initializeCheckout).toHaveBeenCalledTimes(1);
    // The files are the same as before, so only this change of the git settings can cause the
    // second connection.
    await git('config', 'vostrel.managed', 'true');
    await service.requestBackup(input);
    expect(initializeCheckout).toHaveBeenCalledTimes(2);
  });

  it('is canceled without a notice if another account signs in', async () => {
    const { service, push, mintWrite } = build();
    // Switches the account while the token is being requested, so the backup begins as `ada` and
    // would end as `eve`.
    mintWrite.mockImplementationOnce(async () => {
      account = 'eve';
      return token();
    });
    await service.requestBackup(input);
    expect(push).not.toHaveBeenCalled();
    // No state follows `working`, neither a failure nor `idle`. The next lines check that
    // `working` doesn't remain visible for either account.
    expect(states).toEqual([{ kind: 'working' }]);
    expect(service.stateFor(PROJECT)).toEqual({ kind: 'idle' });
    account = 'ada';
    expect(service.stateFor(PROJECT)).toEqual({ kind: 'idle' });
  });

  it('is canceled if the project is removed', async () => {
    const { service, checkpoint, push } = build();
    await service.requestBackup({ ...input, isCurrent: () => false });
    expect(checkpoint).not.toHaveBeenCalled();
    // The first check passes and later ones fail, as if the project were removed during the
    // backup. Unlike a change of account, this reports `idle`.
    const isCurrent = vi
      .fn(() => true)
      .mockReturnValueOnce(true)
      .mockReturnValue(false);
    await service.requestBackup({ ...input, isCurrent });
    expect(push).not.toHaveBeenCalled();
    expect(states.at(-1)).toEqual({ kind: 'idle' });
  });

  it('requests a new token once if the host rejects the first one', async () => {
    const { service, push, mintWrite, checkpoint } = build();
    push.mockResolvedValueOnce({ status: 'unauthorized' });
    await service.requestBackup(input);
    expect(states.at(-1)?.kind).toBe('backed-up');
    // The second argument is false for the first token and true for the one requested after the
    // rejection.
    expect(mintWrite.mock.calls).toEqual([
      [PROJECT, false],
      [PROJECT, true],
    ]);
    push.mockResolvedValue({ status: 'unauthorized' });
    checkpoint.mockResolvedValue(written({ tree: 'other' }));
    now += HOUR_MS;
    await service.requestBackup(input);
    expect(states.at(-1)).toMatchObject({ reason: 'push', willRetry: false });
    // Two pushes come from the first backup and two from this one, so a repeated rejection ends
    // the attempts instead of causing a loop.
    expect(push).toHaveBeenCalledTimes(4);
  });
});

describe('the state after a backup', () => {
  const fail = (message: string) => async () => {
    throw new Error(message);
  };
  // Unreadable files are listed by path and not counted as excluded, while a nested repository is
  // counted.
  const unread = [{ path: 'a', reason: 'unreadable' as const }];
  const nested = [{ path: 'a', reason: 'nested-repository' as const }];
  const off = { enabled: false, pushBaseUrl: null, certificate: null };
  // Replaces the whole client but keeps Vostrel Git enabled, so the outcome depends on the answer
  // to the token request.
  const minting = (answer: ForgeMintFailure | ForgeWriteToken) => ({
    client: {
      mintWrite: async () => answer,
      refreshCapability: async () => ({ enabled: true, pushBaseUrl, certificate: null }),
    },
  });

  // The options are functions because `token` needs `now`, which is set only after this table has
  // been built. A token with 119 seconds left is already refused as expiring too soon. `willRetry`
  // is false for a linked project and an unfinished merge, but true for a full disk or a host
  // error. `UserHistoryError` leads to `idle`, unlike another error at the same step.
  it.each<[string, () => Partial<ForgeCustodyServiceOptions>, object]>([
    [
      'a full disk',
      () => ({ checkpoint: fail('No space left') }),
      { reason: 'checkpoint', willRetry: true },
    ],
    [
      'an unreadable file',
      () => ({ checkpoint: async () => written({ excluded: unread }) }),
      { kind: 'backed-up', excluded: 0, unreadable: ['a'] },
    ],
    [
      'an unfinished merge',
      () => ({ checkpoint: async () => written({ conflicted: true }) }),
      { reason: 'checkpoint', willRetry: false },
    ],
    [
      'a repository inside the project',
      () => ({ checkpoint: async () => written({ excluded: nested }) }),
      { kind: 'backed-up', excluded: 1 },
    ],
    [
      'that Vostrel Git isn’t available',
      () => ({ client: { mintWrite: async () => token(), refreshCapability: async () => off } }),
      { kind: 'idle' },
    ],
    [
      'that the cloud service doesn’t respond',
      () => minting({ kind: 'unavailable', retryable: true }),
      { reason: 'mint', willRetry: true },
    ],
    [
      'a project on GitHub',
      () => minting({ kind: 'linked' }),
      { reason: 'mint', willRetry: false },
    ],
    [
      'a token that expires soon',
      () => minting(token(119_000)),
      { reason: 'mint', willRetry: true },
    ],
    [
      'an error while connecting the folder',
      () => ({ initializeCheckout: fail('x') }),
      { reason: 'push', willRetry: true },
    ],
    [
      'nothing if the user’s own commits prevent a backup',
      () => ({ initializeCheckout: async () => Promise.reject(new UserHistoryError()) }),
      { kind: 'idle' },
    ],
    [
      'an error of the host',
      () => ({ push: async () => ({ status: 'broken-host' }) }),
      { reason: 'push', willRetry: true },
    ],
  ])('reports %s', async (_name, options, expected) => {
    const { service } = build(options());
    await service.requestBackup(input);
    // Compares only the fields in the table, so a row can leave out details such as the time.
    expect(service.stateFor(PROJECT)).toMatchObject(expected);
  });
});
