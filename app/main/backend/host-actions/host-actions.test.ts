/*
 * Tests how host actions reach this computer, from checking credentials to answering requests. The
 * first groups test the parts in isolation: credential rules, dialing, health checks, the
 * operation queue and recovery after waking. They use fake timers where time matters. The last
 * group runs a HostActionLink against a local message server in a temporary folder with real
 * timers, and sends requests through that server. Its tests steer the link through shared
 * variables for credential lifetime and refusals, which the setup resets before each test.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ConnectionOptions, NatsConnection } from 'nats';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import {
  HostActionErrorCode,
  HostActionRequest,
  HostActionResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { createRealtimeMessageServer } from '../../../../local/cloud/host-actions/message-server';
import { STEP_TIMEOUT_MS } from '../../../../tests/step-timeout';
import { createFakeDesktopShell } from '../../../shell/fake';
import { connectHostActionNats, type NatsDial } from './connect-host-action-nats';
import { ConnectionHealthMonitor } from './connection-health-monitor';
import {
  credentialExpiryTime,
  credentialRefreshDelay,
  getTlsServerName,
  type HostActionNatsCredential,
  normalizeNatsServers,
  validateCredentialIdentity,
} from './host-action-credential';
import { HostActionLink, type HostActionLinkOptions } from './host-action-link';
import { HostOperationQueue } from './host-operation-queue';
import { getCredentialRequestErrorMessage } from './request-host-action-credential';
import { setupBackendWakeRecovery } from './wake-recovery';

/**
 * Requests and the link use this same identity by default, so a request counts as outdated only if
 * a test changes it.
 */
const IDENTITY = { runtimeId: 'r', generation: 2 };
const SUBJECT = 'host-actions.desk';

/**
 * Builds a request that passes the checks as it stands. It has no deadline, and all requests
 * belong to conversation 'c' unless a test overrides that.
 */
const requestOf = (change: Partial<HostActionRequest> = {}): HostActionRequest =>
  HostActionRequest.fromPartial({
    protocolMajor: 1,
    actionId: 'a',
    conversationId: 'c',
    expectedRuntime: IDENTITY,
    operationName: 'git.status',
    ...change,
  });
/**
 * Repeats the operation name in the result, so a test can tell which request was executed.
 */
const done = (request: HostActionRequest): HostActionResponse => ({
  actionId: request.actionId,
  expectedRuntime: request.expectedRuntime,
  completedAt: new Date(),
  outcome: { $case: 'result', result: { did: request.operationName } },
});
/**
 * Returns undefined for a successful response, so an expectation about the error code fails
 * instead of throwing here.
 */
const errorOf = ({ outcome }: HostActionResponse) =>
  outcome?.$case === 'error' ? outcome.error : undefined;

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
// Tests switch to fake timers without switching back, and the link tests need real time for their
// network traffic.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

describe("credentials for running an agent's actions on the user's computer", () => {
  // The third value is either the resulting list of endpoints or part of the expected error
  // message. In the first row, two spellings of one server differ in letter case and a trailing
  // slash, and merge into a single endpoint.
  it.each<[unknown, unknown, unknown]>([
    [['tls://A.B:1', 'tls://a.b:1/'], undefined, ['tls://a.b:1']],
    [['nats://a:1', 'nats://[::1]:2'], false, ['nats://a:1', 'nats://[::1]:2']],
    ['nats://a', undefined, 'invalid server list'],
    [[], undefined, 'did not include a server endpoint'],
    [Array(9).fill('nats://a'), undefined, 'too many'],
    [['nats://a'], null, 'invalid TLS transport mode'],
    [['nats://me:secret@a'], undefined, 'invalid server endpoint'],
    [['nats://a/path'], undefined, 'invalid server endpoint'],
    [['wss://a'], undefined, 'unsupported server endpoint'],
    [['tls://a', 'nats://a'], undefined, 'cannot mix'],
    [['nats://a'], true, 'requires TLS server endpoints'],
  ])('must name valid servers: %j with TLS-first mode %j', (servers, handshakeFirst, expected) => {
    const read = () => normalizeNatsServers(servers, handshakeFirst);
    if (typeof expected === 'string') expect(read).toThrow(expected);
    else expect(read().endpoints).toEqual(expected);
  });

  // A row with null must be accepted. The runtime may be named in either spelling of the field,
  // but two contradicting values are refused, and so is a generation given as the string '2'
  // instead of a number.
  it.each([
    [{ runtimeId: 'r', runtime_id: 'r' }, null],
    [{ runtime_id: 'r' }, null],
    [{ runtimeId: 'r', runtime_id: 'x' }, 'invalid runtime identity'],
    [{}, 'stale runtime identity'],
    [{ runtimeId: 'r', generation: '2' }, 'stale runtime identity'],
    [{ runtimeId: 'r', subject: '' }, 'invalid authorization payload'],
  ])(
    'are accepted only if they were issued for the agent runtime that is currently running: %j',
    (change, refusal) => {
      // The row is spread last, so it overrides the valid defaults. The defaults lack a runtime
      // ID, which is why the empty row is refused.
      const credential = { credentials: 'x', subject: 's', generation: 2, servers: [], ...change };
      const check = () =>
        validateCredentialIdentity(credential as HostActionNatsCredential, IDENTITY);
      if (refusal) expect(check).toThrow(refusal);
      else expect(check).not.toThrow();
    },
  );

  it('are renewed before they expire', () => {
    // Passes 0 as the current time, so the expiry time equals the remaining lifetime in
    // milliseconds.
    const left = (seconds: number) => credentialRefreshDelay(seconds * 1000, 0);
    // Credentials with 60 s left are renewed after 26 s, and those with 1.5 s left after 1 s. The
    // huge lifetime is capped at 2,147,483,647 ms, the longest delay that a Node timer supports; a
    // longer one would fire almost immediately.
    expect([60, 20, 1.5, 1e9].map(left)).toEqual([26_000, 10_000, 1000, 2 ** 31 - 1]);
    expect(credentialRefreshDelay(null)).toBeNull();
    // A missing expiry time means that the credentials don't expire, whereas an explicit null is
    // an error.
    expect(credentialExpiryTime(undefined)).toBeNull();
    expect(() => credentialExpiryTime(null)).toThrow('invalid expiration time');
    expect(() => credentialExpiryTime('2020-01-01')).toThrow('have already expired');
    expect([getTlsServerName('tls://a.b:1'), getTlsServerName('tls://[::1]:1')]).toEqual([
      'a.b',
      undefined,
    ]);
  });

  // The message from the response body is used if there is one. Otherwise the error names the HTTP
  // status.
  it.each([
    [403, { error: { code: 'x', message: 'Not now.' } }, 'Not now.'],
    [500, { error: 'no' }, 'HTTP 500'],
  ])(
    'cause an error that states the reason if the cloud service refuses to issue them (HTTP %i, %j)',
    (status, body, reason) => {
      expect(getCredentialRequestErrorMessage(status, body)).toContain(reason);
    },
  );
});

it('NATS servers are tried one after another, within a shared time limit', async () => {
  vi.useFakeTimers();
  const tried: ConnectionOptions[] = [];
  const connection = { close: vi.fn(async () => {}) } as unknown as NatsConnection;
  const dial: NatsDial = async (options) => {
    tried.push(options);
    // Makes each attempt take one second of the fake clock, which uses up part of the shared time
    // limit.
    vi.advanceTimersByTime(1000);
    if (tried.length < 3) throw new Error(`no ${tried.length}`);
    return connection;
  };
  const servers = {
    endpoints: ['tls://a:1', 'tls://b:1', 'tls://c:1'],
    tls: { handshakeFirst: true },
  };
  const { signal } = new AbortController();
  expect(await connectHostActionNats(servers, {}, dial, signal)).toBe(connection);
  // The remaining time is divided among the servers not yet tried. Of 10,000 ms, the first gets a
  // third, 3333. One second later, the second gets half of 9000, and the last gets all of the
  // remaining 8000.
  expect(tried.map(({ timeout }) => timeout)).toEqual([3333, 4500, 8000]);
  expect(tried[1]?.tls).toEqual({ handshakeFirst: true, servername: 'b' });
  // Resets the count that `dial` relies on. With two servers it stays below three, so both
  // attempts fail, and the error of the last one is thrown.
  tried.length = 0;
  const two = { endpoints: ['nats://a', 'nats://b'] };
  await expect(connectHostActionNats(two, {}, dial, signal)).rejects.toThrow('no 2');
});

it('ConnectionHealthMonitor reports only once that a connection has failed or its credentials have expired', async () => {
  vi.useFakeTimers();
  const monitor = new ConnectionHealthMonitor();
  const lost = vi.fn();
  const flush = vi.fn(async () => {});
  monitor.watch({ flush }, null, lost);
  await vi.advanceTimersByTimeAsync(10_000);
  await Promise.all([monitor.checkNow(), monitor.checkNow()]);
  expect(flush).toHaveBeenCalledTimes(2);
  // From here on, a flush doesn't settle, like on a connection that is open but dead.
  flush.mockImplementation(() => new Promise(() => {}));
  // Long enough for further checks to come due after the first timeout, so a repeated report would
  // show up as a second call.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(lost.mock.calls).toEqual([[new Error('Host-action NATS health check timed out.')]]);
  // Watching a new connection reuses the same monitor. Its flush succeeds, so the expiry after 3 s
  // is what ends it.
  monitor.watch({ flush: async () => {} }, Date.now() + 3000, lost);
  await vi.advanceTimersByTimeAsync(3000);
  expect(lost).toHaveBeenLastCalledWith(new Error('Host-action NATS credentials expired.'));
  // A check after the loss has been reported must resolve rather than reject.
  await monitor.checkNow();
});

describe('HostOperationQueue', () => {
  it("runs a chat's operations one at a time, and reports a timeout if an operation misses its deadline", async () => {
    vi.useFakeTimers();
    const queue = new HostOperationQueue();
    const steps: string[] = [];
    // These operations share a conversation, so they queue behind each other in the order of the
    // calls below.
    const run = (name: string, ms: number, deadline?: Date) =>
      queue.run(requestOf({ actionId: name, deadline }), async (request) => {
        steps.push(name);
        await new Promise((resolve) => setTimeout(resolve, ms));
        steps.push(`${name} ended`);
        if (name === 'bad') throw new Error(name);
        return done(request);
      });
    const slow = run('slow', 5000, new Date(Date.now() + 1000));
    // Handles the rejection right away. It occurs while the clock is being advanced, before the
    // test awaits the promise, and would otherwise count as unhandled.
    const bad = run('bad', 10).catch((error) => error);
    const frozen = run('frozen', 1e9, new Date(Date.now() + 1e12));
    const last = run('last', 10);
    const elsewhere = requestOf({ conversationId: 'another chat' });
    // Completes without advancing the clock although 'slow' is still running, because another
    // conversation doesn't wait for this one.
    expect(await queue.run(elsewhere, async (request) => done(request))).toEqual(done(elsewhere));
    await vi.advanceTimersByTimeAsync(1000);
    expect(errorOf(await slow)).toMatchObject({ code: HostActionErrorCode.DEADLINE_EXCEEDED });
    // The caller has got its timeout after 1 s, but the operation itself runs for 5 s. The next
    // one must not start before it has really ended.
    expect(steps).toEqual(['slow']);
    // The clock is now at 5100 ms. 'slow' ended at 5000 and 'bad' 10 ms later, and its failure
    // didn't keep 'frozen' from starting.
    await vi.advanceTimersByTimeAsync(4100);
    expect(await bad).toEqual(new Error('bad'));
    expect(steps).toEqual(['slow', 'slow ended', 'bad', 'bad ended', 'frozen']);
    // Checks that a deadline beyond the longest possible timer delay doesn't pass immediately.
    await vi.advanceTimersByTimeAsync(2 ** 31);
    // 'frozen' takes 1,000,000,000 ms, which is less than the 2,147,483,648 ms just advanced, so
    // it has ended and made way for 'last'.
    await Promise.all([frozen, last]);
    expect(steps.slice(-2)).toEqual(['last', 'last ended']);
  });
});

it('lost connections are restored only once if the computer wakes up twice in quick succession', async () => {
  vi.useFakeTimers();
  const { power } = createFakeDesktopShell();
  const recover = vi.fn(async () => {});
  const stop = setupBackendWakeRecovery(power, recover);
  power.emit('resume');
  await vi.advanceTimersByTimeAsync(100);
  // Arrives 100 ms after the first event, while the recovery for that one is still pending, so
  // both lead to a single call.
  power.emit('resume');
  await vi.advanceTimersByTimeAsync(1000);
  expect(recover).toHaveBeenCalledTimes(1);
  power.emit('resume');
  // Stopping also cancels a recovery that is already pending, so the count below stays at one.
  stop();
  await vi.advanceTimersByTimeAsync(1000);
  expect(recover).toHaveBeenCalledTimes(1);
});

describe('HostActionLink', () => {
  let server: ReturnType<typeof createRealtimeMessageServer>;
  // Read whenever credentials are issued. Changing it during a test affects the next renewal, not
  // the current connection.
  let lifetimeMs: number;
  // Counts all credential requests, including refused ones.
  let issued: number;
  // How many requests are refused, counted from the start of the test, before credentials are
  // issued.
  let refusals: number;
  let link: HostActionLink;
  const execute = vi.fn(async (request: HostActionRequest) => done(request));
  const admit = vi.fn<NonNullable<HostActionLinkOptions['admit']>>();

  beforeEach(async () => {
    const folder = await mkdtemp(join(tmpdir(), 'host-actions-'));
    server = createRealtimeMessageServer(folder);
    lifetimeMs = 3_600_000;
    issued = 0;
    refusals = 0;
    // Clears the recorded calls but keeps the implementation, whereas `admit` below is reset
    // completely and then lets all requests run at once.
    execute.mockClear();
    admit.mockReset().mockReturnValue(null);
    link = new HostActionLink({
      execute,
      admit,
      isConnected: () => true,
      onStatusChange() {},
      async requestCredential(runtimeId, generation) {
        issued += 1;
        if (issued <= refusals) throw new Error('Forbidden.');
        const { url, desktopCredentials } = await server.running();
        const expiresAt = new Date(Date.now() + lifetimeMs);
        const credentials = await desktopCredentials(SUBJECT, expiresAt);
        const facts = {
          subject: SUBJECT,
          generation,
          runtimeId,
          expiresAt: expiresAt.toISOString(),
        };
        return { servers: [url], credentials, ...facts };
      },
    });
    // The link stops before the server closes, since it would otherwise try to reconnect. The
    // folder goes last, when the server no longer needs it.
    onTestFinished(async () => {
      await link.stop();
      await server.close();
      await rm(folder, { recursive: true, force: true });
    });
    await vi.waitFor(server.running);
  });

  // Sends a request through the server's own connection, encoded as the cloud service would send
  // it. Rejects if nobody answers, which shows that the link has stopped listening.
  async function ask(change: Partial<HostActionRequest> = {}): Promise<HostActionResponse> {
    const { connection } = await server.running();
    const body = HostActionRequest.encode(requestOf(change)).finish();
    return HostActionResponse.decode(
      (await connection.request(SUBJECT, body, { timeout: STEP_TIMEOUT_MS })).data,
    );
  }
  const reaches = (state: string) =>
    vi.waitFor(() => expect(link.getStatus()).toMatchObject({ state }));

  it('returns an error code for an outdated or unsupported request', async () => {
    link.follow(IDENTITY);
    await reaches('connected');
    expect((await ask()).outcome).toEqual({ $case: 'result', result: { did: 'git.status' } });
    // The first row breaks two rules and shows that the protocol version is checked before the
    // runtime. None of these requests reaches the executor.
    for (const [change, code] of [
      [{ protocolMajor: 2, expectedRuntime: undefined }, 'UNSUPPORTED_ACTION'],
      [{ expectedRuntime: { runtimeId: 'r', generation: 1 } }, 'STALE_RUNTIME'],
      [{ deadline: new Date(0) }, 'DEADLINE_EXCEEDED'],
      [{ operationName: ' ' }, 'UNSUPPORTED_ACTION'],
    ] as const) {
      expect(errorOf(await ask(change))?.code).toBe(HostActionErrorCode[code]);
    }
    execute.mockRejectedValueOnce(new Error('broken'));
    expect(errorOf(await ask())).toMatchObject({ code: HostActionErrorCode.INTERNAL });
    // Has the executor return a result of roughly the given size for one request. Four million
    // characters fit into a response, but nine million don't, and the caller gets an error instead
    // of silence.
    const answer = (length: number) => {
      const outcome = { $case: 'result' as const, result: { diff: 'x'.repeat(length) } };
      execute.mockImplementationOnce(async (request) => ({ ...done(request), outcome }));
      return ask();
    };
    expect((await answer(4_000_000)).outcome?.$case).toBe('result');
    expect(errorOf(await answer(9_000_000))?.message).toBe('The response is too large to send.');
    expect((await ask()).outcome?.$case).toBe('result');
    // The executor ran for the first request, the failing one, the two large results and the last
    // one. The four rejected requests don't count.
    expect(execute).toHaveBeenCalledTimes(5);
    const before = issued;
    // A new object with equal values is the same session, so the link keeps its connection and
    // requests no credentials.
    link.follow({ ...IDENTITY });
    expect(issued).toBe(before);
    await link.stop();
    expect(link.getStatus()).toMatchObject({ state: 'stopped', available: false });
    await expect(ask()).rejects.toThrow();
  });

  it("handles other requests while a request is waiting for the user's permission", async () => {
    const answers: ((refusal: HostActionResponse | null) => void)[] = [];
    admit.mockImplementation(({ operationName }, signal) =>
      operationName === 'git.push'
        ? new Promise((resolve, reject) => {
            answers.push(resolve);
            // Imitates a permission prompt that is withdrawn when the session ends.
            signal.addEventListener('abort', () => reject(new Error('Withdrawn.')));
          })
        : null,
    );
    link.follow(IDENTITY);
    await reaches('connected');
    const push = ask({ operationName: 'git.push' });
    await vi.waitFor(() => expect(answers).toHaveLength(1));
    // Both requests belong to the same conversation. This one can overtake the push because
    // permission is settled before a request enters the queue.
    expect((await ask()).outcome?.$case).toBe('result');
    expect(execute).toHaveBeenCalledTimes(1);
    answers[0]?.(null);
    expect((await push).outcome).toMatchObject({ result: { did: 'git.push' } });
    const open = ask({ operationName: 'git.push' });
    await vi.waitFor(() => expect(answers).toHaveLength(2));
    // Stopping aborts the session's signal, which rejects the open prompt. The waiting request
    // still gets an answer, because closing the connection allows a short time for requests in
    // progress.
    await link.stop();
    expect(errorOf(await open)).toMatchObject({ message: 'Withdrawn.' });
    expect(execute).toHaveBeenCalledTimes(2);
  });

  it('renews its connection without losing requests', async () => {
    // Above the 11 s that a first connection requires, yet short enough for a renewal to come due
    // during the test.
    lifetimeMs = 16_000;
    let finish = () => {};
    execute.mockImplementationOnce(async (request) => {
      await new Promise<void>((resolve) => {
        finish = resolve;
      });
      return done(request);
    });
    link.follow(IDENTITY);
    await reaches('connected');
    // Applies to the renewal, which thereby gets well over the 14 s that a replacement requires.
    lifetimeMs = 3_600_000;
    const before = issued;
    const slow = ask();
    await vi.waitFor(() => expect(issued).toBeGreaterThan(before));
    // The supervisor reports 'connecting' before it requests credentials. As the new request has
    // been counted, 'connected' now refers to the replacement.
    await reaches('connected');
    // The slow request arrived on the old connection and ends after the switch, so its answer
    // depends on that connection being drained rather than cut off.
    finish();
    expect((await slow).outcome?.$case).toBe('result');
    expect((await ask()).outcome?.$case).toBe('result');
  });

  it('keeps a connection that still works, and replaces one that was lost', async () => {
    link.follow(IDENTITY);
    await reaches('connected');
    // The check briefly reports 'reconnecting' and must then restore the previous status.
    await link.checkNow();
    expect(link.getStatus()).toMatchObject({ state: 'connected', available: true });
    const { connection } = await server.running();
    await connection.close();
    await reaches('retrying');
    expect(link.getStatus()).toMatchObject({ available: false });
    await reaches('connected');
    expect((await ask()).outcome?.$case).toBe('result');
  });

  it('requests credentials again after they were refused, and does so immediately when `checkNow` is called', async () => {
    // The first attempt and the first automatic retry fail, and the third request succeeds.
    refusals = 2;
    link.follow(IDENTITY);
    await vi.waitFor(() => expect(issued).toBe(2));
    await reaches('retrying');
    expect(link.getStatus()).toMatchObject({ available: false, lastError: 'Forbidden.' });
    // With no active connection, this starts an attempt at once instead of waiting for the retry
    // timer, and resolves when the attempt has ended.
    await link.checkNow();
    expect(link.getStatus()).toMatchObject({ state: 'connected', lastError: null });
    expect((await ask()).outcome?.$case).toBe('result');
  });

  it('rejects credentials that are about to expire', async () => {
    // Below the minimum of 11 s even before connecting takes its share, so the link must keep
    // retrying instead of using the credentials.
    lifetimeMs = 10_000;
    link.follow(IDENTITY);
    await reaches('retrying');
    expect(link.getStatus().lastError).toContain('insufficient usable lifetime');
  });
});
