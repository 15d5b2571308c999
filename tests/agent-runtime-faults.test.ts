/*
 * Checks over gRPC how the agent runtime refuses calls, simulates configured faults and proves its
 * identity, with a simulated cloud service at its other end. A test passes its faults to `start`,
 * which hands them to the runtime as JSON in an environment variable, and then connects the
 * runtime to the service with `configure`. The variables `service` and `runtime` are shared with
 * the hooks, which stop both after each test.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { type ServiceError, status } from '@grpc/grpc-js';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { SimulatedCloudService, StartedRuntime } from './agent-runtime-fixture';

let service: SimulatedCloudService;
let runtime: StartedRuntime | undefined;

beforeEach(async () => {
  service = new SimulatedCloudService();
  await service.start();
  service.conversations.set('c1', { folder: '' });
});
afterEach(async () => {
  await runtime?.stop();
  // Cleared so that the cleanup of the next test does not stop this runtime again if that test
  // fails before it has started its own.
  runtime = undefined;
  await service.stop();
});

async function start(faults: Record<string, unknown>): Promise<StartedRuntime> {
  runtime = await StartedRuntime.start({ VOSTREL_RUNTIME_FAULTS: JSON.stringify(faults) });
  return runtime;
}

/** Returns the details of the error with which the agent runtime rejects a call. */
async function refusal(call: Promise<unknown>): Promise<unknown[]> {
  // Both handlers are passed to a single `then`, so the failure that `expect.fail` throws does not
  // end up in the second handler but fails the test.
  const error = await call.then(
    () => expect.fail('The call was accepted.'),
    (failure: ServiceError) => failure,
  );
  const told = (key: string) => error.metadata.get(`vostrel-${key}`)[0];
  return [error.code, told('error-code'), told('error-class'), told('retryable')];
}

it('the agent runtime rejects invalid calls with error codes that the desktop knows', async () => {
  const started = await start({});
  expect(await refusal(started.submit('c1', 'm1', 'Hello'))).toEqual([
    status.FAILED_PRECONDITION,
    'sidecar_not_configured',
    'terminal_actionable',
    'false',
  ]);
  await started.configure(service);
  expect(await refusal(started.submit('c1', 'm1', ' '))).toContain('missing_prompt_payload');
  const mode = { conversationId: 'c1', permissionMode: 'everything' };
  const change = started.call('updateConversationPermissionMode', mode);
  expect(await refusal(change)).toContain('sidecar_invalid_request');

  await service.stop();
  expect(await refusal(started.submit('c1', 'm1', 'Hello'))).toEqual([
    status.UNAVAILABLE,
    'sidecar_backend_unavailable',
    'transient_retryable',
    'true',
  ]);
  await service.start();
});

it('the agent runtime simulates the faults that a test configures', async () => {
  const started = await start({
    SubmitPrompt: {
      fail: { status: 'UNAVAILABLE', metadata: { 'vostrel-error-code': 'runtime_admission_busy' } },
      after: true,
      times: 1,
    },
    DescribeTools: { late_ms: 300 },
    ListBackgroundTasks: { hang: true },
    Shutdown: { crash: true },
  });
  await started.configure(service);

  const failure = await started.submit('c1', 'm1', 'Hello').catch((error) => error);
  expect(failure.code).toBe(status.UNAVAILABLE);
  expect(failure.metadata.get('vostrel-error-code')).toEqual(['runtime_admission_busy']);
  // Submits the prompt again: the call failed, but the prompt was accepted, so this must return the same command and
  // not create a second one.
  expect(await started.submit('c1', 'm1', 'Hello')).toMatchObject({ actorSequence: 1 });

  const begin = performance.now();
  await started.call('describeTools', {});
  // The limit is 10 ms below the configured 300, which leaves room for small differences between
  // the timers of two processes.
  expect(performance.now() - begin).toBeGreaterThan(290);

  const request = { projectPath: '', conversationId: 'c1' };
  // This call has to be under way before the shutdown, because the crash is what ends it.
  // `refusal` attaches its handlers at once, so the rejection is not unhandled while the test
  // still waits for the exit.
  const hanging = refusal(started.call('listBackgroundTasks', request));
  // The listener must exist before the shutdown is requested, or a quick exit would be missed. The
  // event carries the exit code and the signal, and the code is null for a process that a signal
  // has ended.
  const exited = once(started.child, 'exit');
  const crashed = refusal(started.call('shutdown', {}));
  expect(await exited).toEqual([null, 'SIGKILL']);
  expect(await hanging).toContain(status.UNAVAILABLE);
  expect(await crashed).toContain(status.UNAVAILABLE);
});

it('the agent runtime sends the cloud service only a hash of the secret that proves the runtime’s identity', async () => {
  const started = await start({});
  await started.configure(service);
  const { proof, ...identity } = await started.call('getRepositoryRuntimeProof', {});
  expect(identity).toMatchObject({ runtimeId: 'runtime-1', runtimeGeneration: 1 });
  expect(Date.parse(identity.expiresAt)).toBeGreaterThan(Date.now());
  // The proof itself comes back through gRPC, while the first message on the service's link has to
  // carry its SHA-256 digest in hexadecimal form.
  expect(service.received[0]).toMatchObject({
    proof_digest: createHash('sha256').update(proof).digest('hex'),
  });
  expect(service.traffic).not.toContain(proof);
});
