import { beforeEach, expect, it, vi } from 'vitest';
import { cloudApi } from '../../services/cloud/cloud-api';
import { AttentionTracker } from './attention-tracker';
import { conversationResultAttention, isWaiting } from './conversation-attention';
import { SeenAttention } from './seen-attention';

const projection = (status: string, { phase = 'idle', revision = 1, id = 'k' } = {}) =>
  ({
    control: { phase, revision, pending_command_ids: [] },
    commands: [
      { actor_sequence: 1, snapshot: { command_id: 'old', status: 'failed', message_revision: 1 } },
      { actor_sequence: 2, snapshot: { command_id: id, status, message_revision: 3 } },
    ],
  }) as never;

const chat = { id: 'c', created_at: '2020-01-01T00:00:00Z' };
const idle = new Set<string>();
let read: ReturnType<typeof vi.spyOn>;

beforeEach(() => {
  waiting = null;
  localStorage.clear();
  vi.spyOn(cloudApi, 'getActorStatuses').mockResolvedValue({
    c: { running: false, actorRevision: 1 },
  });
  read = vi
    .spyOn(cloudApi, 'getActorConversationProjection')
    .mockReset()
    .mockResolvedValue(projection('completed'));
});

let waiting: string | null;
const start = () => new AttentionTracker(new SeenAttention('u', localStorage), async () => waiting);
const markOf = (tracker: AttentionTracker) => {
  const item = tracker.attention.getSnapshot().get('c');
  return item && `${item.label}${isWaiting(item) ? '' : ', seen'}`;
};

it.each([
  ['completed', undefined, 'Unread response'],
  ['failed', undefined, 'Unread error'],
  ['canceled', undefined, undefined],
  ['completed', { phase: 'running' }, undefined],
])('reads from a turn that is %s (%o) that there is %s', (status, changes, label) => {
  expect(conversationResultAttention(projection(status, changes))?.label).toBe(label);
});

it('marks an answer that came while the user was elsewhere, also after a restart', async () => {
  const tracker = start();
  tracker.list([chat], idle, null);
  await vi.waitFor(() => expect(markOf(tracker)).toBe('Unread response, seen'));

  tracker.list([chat], new Set(['c']), null);
  expect(markOf(tracker)).toBeUndefined();
  read.mockResolvedValue(projection('completed', { id: 'k2', revision: 2 }));
  tracker.list([chat], idle, null);
  await vi.waitFor(() => expect(markOf(tracker)).toBe('Unread response'));

  const later = start();
  later.list([chat], idle, null);
  await vi.waitFor(() => expect(markOf(later)).toBe('Unread response'));
  later.list([chat], idle, 'c');
  expect(markOf(later)).toBe('Unread response, seen');
  // What was seen is written in the same turn of the page.
  await Promise.resolve();
  const last = start();
  last.list([chat], idle, null);
  await vi.waitFor(() => expect(markOf(last)).toBe('Unread response, seen'));
});

it('asks for a chat again only when it has moved', async () => {
  const tracker = start();
  tracker.list([chat], idle, null);
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(1));
  await tracker.check();
  await tracker.check();
  expect(read).toHaveBeenCalledTimes(1);
});

it('puts a question before an answer, for as long as it is open', async () => {
  const tracker = start();
  tracker.list([chat], idle, null);
  await vi.waitFor(() => expect(markOf(tracker)).toBe('Unread response, seen'));
  const ask = (requestId: string) => [{ conversationId: 'c', requestId }] as never;
  tracker.takePermissions(ask('1'));
  tracker.list([chat], idle, 'c');
  tracker.list([chat], idle, null);
  expect(markOf(tracker)).toBe('Permission required');
  tracker.takePermissions([]);
  expect(markOf(tracker)).toBe('Unread response, seen');
});

it('marks a chat whose agent waits for values until it has them', async () => {
  waiting = 'r1';
  const tracker = start();
  tracker.list([chat], idle, null);
  await vi.waitFor(() => expect(markOf(tracker)).toBe('Input required'));
  tracker.takeInput('c', null);
  await vi.waitFor(() => expect(markOf(tracker)).toBe('Unread response, seen'));
  tracker.takeInput('c', 'r2');
  expect(markOf(tracker)).toBe('Input required');
});
