/*
 * Tests how the newest queued message returns to the composer: it is cancelled in the queue, its
 * text and files are restored, and a stored record covers the time in between. Some tests call the
 * move directly, others use the hook, which also finishes a move that was interrupted. The fake
 * `page` reports what happened through the variables below, which are reset before each test.
 */
import { renderHook, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ActorCommandState } from '../conversation/actor/actor-state';
import type { QueuedMessageView } from '../conversation/thread/chat-thread';
import { cloudApi } from '../services/cloud/cloud-api';
import { createUnqueuedMessageStore } from './queued-recall-record';
import { moveLatestQueuedMessageToComposer, type RecallInputs } from './recall-queued-message';
import { useUnqueueMessage } from './use-queued-recall';

/**
 * Has all fields that the store checks when it reads a record. Author and conversation must match
 * those in `record`, or the store returns null.
 */
const message = {
  inputId: 'm1',
  conversationId: 'c1',
  authorId: 'ada',
  content: 'Keep the drafts',
  attachmentFilenames: ['att_1'],
  submittedContextPills: [],
} as unknown as QueuedMessageView;

const NOTHING: never[] = [];
/**
 * Each call creates a new store that reads the stored text again, as after reopening the chat.
 */
const record = () => createUnqueuedMessageStore('ada', 'c1');

let isAllowed: boolean;
/**
 * What the fake reports as the state of the queued message, or null for none.
 */
let state: ActorCommandState | null;
let restored: unknown[];
let errors: (string | null)[];
let cancelled: number;

const page = {
  conversationId: 'c1',
  composer: {
    attachments: () => NOTHING,
    pills: () => NOTHING,
    reservedPills: () => NOTHING,
    restoreAttachments: (_, files) => void restored.push(...files),
    setPills: () => {},
  },
  cancelQueuedForRecall: async () => {
    cancelled++;
    return 'canceled';
  },
  getQueuedCommandState: async () => state,
  showError: (error) => void errors.push(error),
} satisfies Partial<RecallInputs>;

const recall = (changes: Partial<RecallInputs> = {}) =>
  moveLatestQueuedMessageToComposer({
    ...page,
    record: record(),
    newestQueued: message,
    isGone: () => false,
    ...changes,
  });

beforeEach(() => {
  localStorage.clear();
  [isAllowed, state, restored, errors, cancelled] = [true, 'pending', [], [], 0];
  vi.spyOn(cloudApi, 'listAttachments').mockResolvedValue([
    {
      attachment_id: 'att_1',
      filename: 'a.txt',
      mime_type: 'text/plain',
      size: 1,
      status: 'ready',
    },
  ]);
  vi.spyOn(cloudApi, 'preflightAttachments').mockImplementation(async () => ({
    allowed: isAllowed,
    message: 'Too many files.',
  }));
});
afterEach(() => vi.restoreAllMocks());

it("moving a queued message back into the message field restores the message's text and files", async () => {
  expect(await recall()).toBe('Keep the drafts');
  expect(restored).toHaveLength(1);
  // Nothing is left that a later visit would try to finish.
  expect(record().read()).toBeNull();
});

it('leaves the message in the queue if the composer has no room for its files', async () => {
  isAllowed = false;
  await expect(recall()).rejects.toThrow('Too many files.');
  // Room is checked before the message is cancelled, so a refusal leaves it in the queue.
  expect(cancelled).toBe(0);
});

it('a queued message stays in the queue if the user closes the chat while moving the message back into the message field', async () => {
  expect(await recall({ isGone: () => true })).toBeNull();
  expect(cancelled).toBe(0);
});

it('finishes moving a queued message back into the composer when the user opens the chat again', async () => {
  // Becomes true once the message is cancelled, so the chat closes after it has left the queue but
  // before it reaches the composer.
  const isGone = () => cancelled > 0;
  expect(await recall({ isGone })).toBeNull();
  expect(restored).toEqual([]);
  state = 'canceled';
  const restoreDraft = vi.fn();
  // The queue is empty now, so the text can come only from the stored record.
  const back = { ...page, viewerId: 'ada', queuedMessages: NOTHING, restoreDraft };
  renderHook(() => useUnqueueMessage(back));
  await waitFor(() => expect(restoreDraft.mock.calls).toEqual([[null, 'Keep the drafts']]));
  expect(restored).toHaveLength(1);
  expect(record().read()).toBeNull();
  // Still 1: finishing the move doesn't cancel the message again.
  expect(cancelled).toBe(1);
});

it('if a message is still being submitted, waits until it is queued before recalling it', async () => {
  const restoreDraft = vi.fn();
  const inputs = { ...page, viewerId: 'ada', restoreDraft };
  const inState = (status: QueuedMessageView['status']) => ({
    ...inputs,
    queuedMessages: [{ ...message, status }],
  });
  const hook = renderHook(useUnqueueMessage, { initialProps: inState('submitting') });
  // Nothing can be cancelled yet, but the request is remembered and carried out after the next
  // render with the status `queued`.
  expect(await hook.result.current?.()).toBeNull();
  expect(cancelled).toBe(0);
  hook.rerender(inState('queued'));
  await waitFor(() => expect(restoreDraft.mock.calls).toEqual([[null, 'Keep the drafts']]));
  // Another render with the same message must not start a second recall.
  hook.rerender(inState('queued'));
  expect(cancelled).toBe(1);
});

it('hides the error about recalling a queued message once another attempt has succeeded', async () => {
  const cancelQueuedForRecall = async () => {
    errors.push('Press Up again');
    return 'inconclusive' as const;
  };
  expect(await recall({ cancelQueuedForRecall })).toBeNull();
  // The cancellation with the unclear result did take effect, so the next attempt can finish.
  state = 'canceled';
  expect(await recall()).toBe('Keep the drafts');
  expect(errors).toEqual(['Press Up again', null]);
});

it('recalling a queued message fails if the agent has already started to process the message', async () => {
  // Leaves a record behind, as an interrupted recall would.
  await record().save(message);
  state = 'processing';
  expect(await recall()).toBeNull();
  expect(errors).toEqual(['The queued message started running before it could be recalled.']);
  // The agent has the message already, so the record is dropped instead of being restored later.
  expect(record().read()).toBeNull();
});
