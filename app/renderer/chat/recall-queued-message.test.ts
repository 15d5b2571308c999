import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ActorCommandState } from '../conversation/actor/actor-state';
import type { QueuedMessageView } from '../conversation/thread/chat-thread';
import { cloudApi } from '../services/cloud/cloud-api';
import { createQueuedRecallRecord } from './queued-recall-record';
import { type RecallInputs, recallQueuedMessage } from './recall-queued-message';

const message = {
  inputId: 'm1',
  conversationId: 'c1',
  authorId: 'ada',
  content: 'Keep the drafts',
  attachmentFilenames: ['att_1'],
  submittedContextPills: [],
} as unknown as QueuedMessageView;

const NOTHING: never[] = [];
const record = () => createQueuedRecallRecord('ada', 'c1');

let isAllowed: boolean;
let state: ActorCommandState | null;
let restored: unknown[];
let errors: string[];
let cancelled: number;

function recall(changes: Partial<RecallInputs> = {}) {
  return recallQueuedMessage({
    conversationId: 'c1',
    record: record(),
    newestQueued: message,
    composer: {
      attachments: () => NOTHING,
      pills: () => NOTHING,
      reservedPills: () => NOTHING,
      restoreAttachments: (_, files) => restored.push(...files),
      setPills: () => {},
    },
    cancelQueuedForRecall: async () => {
      cancelled++;
      return 'canceled';
    },
    getQueuedCommandState: async () => state,
    showError: (error) => errors.push(error),
    isGone: () => false,
    ...changes,
  });
}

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

it('brings back the text and files of a queued message', async () => {
  expect(await recall()).toBe('Keep the drafts');
  expect(restored).toHaveLength(1);
  expect(record().read()).toBeNull();
});

it('leaves the message in the queue when its files do not fit', async () => {
  isAllowed = false;
  await expect(recall()).rejects.toThrow('Too many files.');
  expect(cancelled).toBe(0);
});

it('loses nothing when it is interrupted after the message left the queue', async () => {
  expect(await recall({ isGone: () => true })).toBeNull();
  expect(restored).toEqual([]);
  // Another window, or the same one later: nobody else has the words.
  state = 'canceled';
  expect(await recall({ newestQueued: null })).toBe('Keep the drafts');
  expect(cancelled).toBe(1);
});

it('lets go of a message that has begun to run', async () => {
  await record().save(message);
  state = 'processing';
  expect(await recall()).toBeNull();
  expect(errors).toEqual(['The queued message started running before it could be recalled.']);
  expect(record().read()).toBeNull();
});
