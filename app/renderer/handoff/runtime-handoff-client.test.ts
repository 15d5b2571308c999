/*
 * Checks which handoff statuses the client remembers, and how it wakes a cloud agent. The cloud
 * service is replaced by a function that answers each request, and some tests also fill the
 * client's memory directly through reconcileAuthorityStatus.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { RuntimeHandoffStatus } from '../../shared/runtime-handoff';
import { createServiceResponse, stubCloudService } from '../services/cloud/service-fixture';
import { RuntimeHandoffClient } from './runtime-handoff-client';

/**
 * The defaults describe a chat that runs in the cloud with a connected agent, so each test states
 * only what differs.
 */
const status = (facts: Partial<RuntimeHandoffStatus> = {}): RuntimeHandoffStatus => ({
  conversation_id: 'c',
  phase: 'active_cloud',
  direction: 'to_cloud',
  protocol_version: 3,
  strict_actor_placement: true,
  runtime_connected: true,
  ...facts,
});

let client: RuntimeHandoffClient;

beforeEach(() => {
  // The remembered statuses belong to the instance, so a new client keeps the tests independent.
  client = new RuntimeHandoffClient();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

describe('the cached handoff status', () => {
  it.each([
    [status({ phase: 'provisioning' }), true],
    [status({ phase: 'failed', direction: 'to_local' }), true],
    [status({ phase: 'failed', direction: 'to_cloud' }), false],
    [status({ phase: 'idle' }), false],
  ])('of %j says that the cloud runs the chat: %s', (record, isCloud) => {
    // Stores an entry first, so that a result of false proves that the second status removed it,
    // not merely that nothing was added.
    client.reconcileAuthorityStatus(status());
    client.reconcileAuthorityStatus(record);
    expect(client.getCachedAuthorityStatus('c') !== null).toBe(isCloud);
  });

  it('is kept for the 256 conversations that were updated last', () => {
    // Updates 257 conversations, one more than fit. Conversation 0 is updated again in each round,
    // so when 256 is added, the oldest entry is 1, and only that one is dropped.
    for (let id = 0; id <= 256; id++) {
      client.reconcileAuthorityStatus(status({ conversation_id: `${id}` }));
      client.reconcileAuthorityStatus(status({ conversation_id: '0' }));
    }
    const known = (id: number) => client.getCachedAuthorityStatus(`${id}`) !== null;
    expect([known(0), known(1), known(2), known(256)]).toEqual([true, false, true, true]);
  });

  it('prevents a chat that has moved to the cloud from running on this computer, even if the cloud service returns 404 for the chat', async () => {
    stubCloudService(() => createServiceResponse({}, 404));
    // The same 404 means “never moved” while nothing is remembered, but is an error once the chat
    // is known to be in the cloud.
    expect(await client.getStatus('c')).toBeNull();
    client.reconcileAuthorityStatus(status());
    await expect(client.getStatus('c')).rejects.toThrow('Local execution is blocked');
  });

  it('stays empty if the service uses an incompatible protocol version', async () => {
    stubCloudService(() => status({ phase: 'provisioning', protocol_version: 2 }));
    await expect(client.start('c', {})).rejects.toThrow('requires a compatible Vostrel backend');
    expect(client.getCachedAuthorityStatus('c')).toBeNull();
  });
});

describe('waking a cloud agent', () => {
  it('requests the agent’s state at growing intervals until the agent is connected', async () => {
    vi.useFakeTimers();
    const askedAt: number[] = [];
    const { sent } = stubCloudService(({ method, path }) => {
      if (path.endsWith('/status')) return status();
      if (method === 'GET') askedAt.push(Math.round(performance.now() / 1000));
      // The POST request isn't counted, so the sixth GET request for the activity is the first to
      // be answered with ready.
      return { ready: askedAt.length === 6 };
    });
    const woken = client.wake('c');
    await vi.advanceTimersByTimeAsync(60_000);
    expect(await woken).toMatchObject({ runtime_connected: true });
    const waits = askedAt.slice(1).map((time, index) => time - (askedAt[index] ?? 0));
    // Six requests have five waits between them. The wait doubles from 1 second, but the fifth is
    // capped at 10 instead of 16.
    expect(waits).toEqual([1, 2, 4, 8, 10]);
    // Being ready isn't enough: the client ends by asking for the status, which must say that the
    // runtime is connected.
    expect(sent.at(-1)?.path).toBe('/runtime-handoff/c/status');
  });

  it("reports the reason if the agent can't be woken", async () => {
    stubCloudService(({ method }) =>
      method === 'POST' ? {} : { state: 'suspended', failure_reason: 'No credits are left.' },
    );
    // Needed for the last expectation, because the client only changes the state of a chat that it
    // already remembers as run by the cloud.
    client.reconcileAuthorityStatus(status());
    await expect(client.wake('c')).rejects.toThrow('No credits are left.');
    expect(client.getCachedAuthorityStatus('c')).toMatchObject({
      cloud_runtime_state: 'degraded',
      runtime_connected: false,
    });
  });
});
