/*
 * Tests how PermissionBroker moves a prompt between pending, reserved and removed. Each test gets
 * a new broker with a subscriber that records revision numbers, so that it can be checked which
 * operations notify listeners. A reservation then ends by commit, by release or because its prompt
 * is removed.
 */
import { beforeEach, expect, it } from 'vitest';
import { PermissionBroker } from './permission-broker';

type Prompt = { requestId: string; conversationId?: string };
let broker: PermissionBroker<Prompt, string>;
let revisions: number[];

beforeEach(() => {
  broker = new PermissionBroker();
  revisions = [];
  // Subscribing calls the listener at once, so `revisions` starts with 0 before a test adds
  // anything.
  broker.subscribe(({ revision }) => revisions.push(revision));
});

const shown = () => broker.snapshot().prompts.map(({ requestId }) => requestId);
const reserve = (requestId: string, conversationId?: string) => {
  const result = broker.reserve(requestId, conversationId);
  if (result.status !== 'acquired') throw new Error(result.status);
  return result.reservation;
};

it('PermissionBroker shows a permission request again if sending the user’s answer has failed', () => {
  expect(broker.add({ requestId: '' })).toBe(false);
  expect(broker.add({ requestId: 'a', conversationId: 'c' })).toBe(true);
  expect(broker.add({ requestId: 'a', conversationId: 'c' })).toBe(false);
  const first = reserve('a', 'c');
  expect(shown()).toEqual([]);
  expect(broker.reserve('a', 'c').status).toBe('in_flight');
  expect(broker.release(first)).toBe(true);
  expect(shown()).toEqual(['a']);
  const second = reserve('a', 'c');
  // Each reservation has its own token, so the first one, already released, can't commit the
  // prompt that the second one holds.
  expect(broker.commit(first)).toBe(false);
  expect(broker.commit(second)).toBe(true);
  expect(broker.reserve('a', 'c').status).toBe('missing');
  // 0 comes from subscribing, then add, reserve, release and reserve count up to 4. Rejected calls
  // and commit publish nothing.
  expect(revisions).toEqual([0, 1, 2, 3, 4]);
});

it('PermissionBroker.claim returns null if two conversations have a permission request with the same ID', () => {
  broker.add({ requestId: 'a', conversationId: 'c' });
  // An empty conversation ID is matched exactly, unlike undefined, so the prompt of conversation
  // `c` isn't found.
  expect(broker.reserve('a', '').status).toBe('missing');
  expect(broker.claim('a')?.prompt).toEqual({ requestId: 'a', conversationId: 'c' });
  broker.add({ requestId: 'a', conversationId: 'c' });
  broker.add({ requestId: 'a', conversationId: 'd' });
  expect(broker.claim('a')).toBeNull();
});

it('PermissionBroker.dropRemote removes only the permission requests that came from the agent runtime', () => {
  broker.add({ requestId: 'a' });
  broker.add({ requestId: 'b' });
  broker.add({ requestId: 'own' }, () => {});
  const underWay = reserve('a');
  expect(broker.dropRemote()).toHaveLength(2);
  // dropRemote has deleted the reservation along with the prompt, so the token no longer matches.
  expect(broker.release(underWay)).toBe(false);
  expect(shown()).toEqual(['own']);
  expect(broker.cancelAll()).toHaveLength(1);
  const { revision } = broker.snapshot();
  expect(broker.cancelAll()).toEqual([]);
  expect(broker.snapshot().revision).toBe(revision);
});
