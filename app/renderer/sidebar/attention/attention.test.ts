/*
 * Runs trackers against mocked cloud calls and the test environment's localStorage, and compares
 * one short text per chat with the expected marker. Listing a chat makes the tracker load its
 * result asynchronously, so the first check after a listing usually waits, while later changes to
 * the open chat or to requests are checked directly. Trackers built in the same test share the
 * stored data, so a second one behaves like the sidebar after a restart.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { cloudApi } from '../../services/cloud/cloud-api';
import { AttentionTracker } from './attention-tracker';
import { conversationResultAttention, needsAttention } from './conversation-attention';
import { SeenAttention } from './seen-attention';

/**
 * The older command failed, so picking a command by anything but the highest `actor_sequence`
 * would give a red marker. `message_revision` stays at 3, so only a different `id` or `status`
 * makes a new result key: `k:completed:3` becomes `k2:completed:3`.
 */
const projection = (status: string, { phase = 'idle', revision = 1, id = 'k' } = {}) =>
  ({
    control: { phase, revision, pending_command_ids: [] },
    commands: [
      { actor_sequence: 1, snapshot: { command_id: 'old', status: 'failed', message_revision: 1 } },
      { actor_sequence: 2, snapshot: { command_id: id, status, message_revision: 3 } },
    ],
  }) as never;

/**
 * Created long before the start time that SeenAttention stores on first use, so the first result
 * found can count as old.
 */
const chat = { id: 'c', created_at: '2020-01-01T00:00:00Z' };
const idle = new Set<string>();
let read: ReturnType<typeof vi.spyOn>;

beforeEach(() => {
  // The variable is declared further down, which works because this callback only runs once the
  // whole module has been evaluated.
  pendingRequestId = null;
  localStorage.clear();
  vi.spyOn(cloudApi, 'getActorStatuses').mockResolvedValue({
    c: { running: false, actorRevision: 1 },
  });
  // Spying on a method that is already spied on returns the same mock, so without the reset the
  // calls of earlier tests would be counted too.
  read = vi
    .spyOn(cloudApi, 'getActorConversationProjection')
    .mockReset()
    .mockResolvedValue(projection('completed'));
});

let pendingRequestId: string | null;
const createTracker = () =>
  new AttentionTracker(new SeenAttention('u', localStorage), async () => pendingRequestId);
const getMarker = (tracker: AttentionTracker) => {
  // Yellow markers never get the suffix, because `needsAttention` is true for them even after they
  // were seen.
  const item = tracker.attention.getSnapshot().get('c');
  return item && `${item.label}${needsAttention(item) ? '' : ', seen'}`;
};

it.each([
  ['completed', undefined, 'Unread response'],
  ['failed', undefined, 'Unread error'],
  ['canceled', undefined, undefined],
  ['completed', { phase: 'running' }, undefined],
])(
  'a chat whose last turn is %s (other changes: %o) has the marker: %s',
  (status, changes, label) => {
    expect(conversationResultAttention(projection(status, changes))?.label).toBe(label);
  },
);

it('a chat gets a marker if its agent responds while the chat isn’t open', async () => {
  const tracker = createTracker();
  tracker.list([chat], idle, null);
  await vi.waitFor(() => expect(getMarker(tracker)).toBe('Unread response, seen'));

  tracker.list([chat], new Set(['c']), null);
  expect(getMarker(tracker)).toBeUndefined();
  // The new command ID gives a key that matches neither the stored baseline nor a seen result, so
  // the marker is unread this time.
  read.mockResolvedValue(projection('completed', { id: 'k2', revision: 2 }));
  tracker.list([chat], idle, null);
  await vi.waitFor(() => expect(getMarker(tracker)).toBe('Unread response'));

  const later = createTracker();
  later.list([chat], idle, null);
  await vi.waitFor(() => expect(getMarker(later)).toBe('Unread response'));
  later.list([chat], idle, 'c');
  expect(getMarker(later)).toBe('Unread response, seen');
  // SeenAttention writes in a microtask. Without this pause, the next tracker would read
  // localStorage before the seen result is in it.
  await Promise.resolve();
  const last = createTracker();
  last.list([chat], idle, null);
  await vi.waitFor(() => expect(getMarker(last)).toBe('Unread response, seen'));
});

it('a chat’s last result is only loaded again if the chat has changed', async () => {
  const tracker = createTracker();
  tracker.list([chat], idle, null);
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(1));
  // The mocked status still reports revision 1, so neither check may load the result again.
  await tracker.check();
  await tracker.check();
  expect(read).toHaveBeenCalledTimes(1);
});

it('the marker for a permission request takes precedence over the marker for an unread response', async () => {
  const tracker = createTracker();
  tracker.list([chat], idle, null);
  await vi.waitFor(() => expect(getMarker(tracker)).toBe('Unread response, seen'));
  const ask = (requestId: string) => [{ conversationId: 'c', requestId }] as never;
  tracker.setPermissionRequests(ask('1'));
  // Opening and leaving the chat is enough to mark a response as seen, but a permission request
  // has to survive it.
  tracker.list([chat], idle, 'c');
  tracker.list([chat], idle, null);
  expect(getMarker(tracker)).toBe('Permission required');
  tracker.setPermissionRequests([]);
  expect(getMarker(tracker)).toBe('Unread response, seen');
});

it('a chat has a marker while its agent waits for environment values', async () => {
  pendingRequestId = 'r1';
  const tracker = createTracker();
  tracker.list([chat], idle, null);
  await vi.waitFor(() => expect(getMarker(tracker)).toBe('Input required'));
  tracker.setInputRequest('c', null);
  await vi.waitFor(() => expect(getMarker(tracker)).toBe('Unread response, seen'));
  tracker.setInputRequest('c', 'r2');
  expect(getMarker(tracker)).toBe('Input required');
});
