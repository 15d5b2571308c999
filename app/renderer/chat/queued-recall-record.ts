import type { QueuedMessageView } from '../conversation/thread/chat-thread';
import {
  parseStoredRecord,
  readStored,
  windowStorage,
} from '../services/navigation/window-storage';
import { createSnapshotStore } from '../services/snapshot-store';

const NOT_SAVED = 'Could not save queued-message recovery. Try again before recalling it.';

function parseRecord(
  text: string | null,
  viewerId: string,
  conversationId: string,
): QueuedMessageView | null {
  const record = parseStoredRecord(text) as Partial<QueuedMessageView> | null;
  const isOwn = record?.authorId === viewerId && record.conversationId === conversationId;
  const isWhole =
    typeof record?.inputId === 'string' &&
    typeof record.content === 'string' &&
    Array.isArray(record.attachmentFilenames) &&
    Array.isArray(record.submittedContextPills);
  return isOwn && isWhole ? (record as QueuedMessageView) : null;
}

/** The queued message that is being taken back: nothing of it is lost if the window goes away. */
export function createQueuedRecallRecord(viewerId: string, conversationId: string) {
  const key = `chat.queuedRecall:${JSON.stringify([viewerId, conversationId])}`;
  const storage = windowStorage('localStorage');
  const held = createSnapshotStore(parseRecord(readStored(storage, key), viewerId, conversationId));
  const store = (message: QueuedMessageView | null) => {
    try {
      if (message) storage?.setItem(key, JSON.stringify(message));
      else storage?.removeItem(key);
    } catch {
      throw new Error(NOT_SAVED);
    }
    if (!storage) throw new Error(NOT_SAVED);
    held.publish(message);
  };
  return {
    subscribe: held.subscribe,
    read: held.getSnapshot,
    save: (message: QueuedMessageView) => store(message),
    clear: () => store(null),
  };
}

export type QueuedRecallRecord = ReturnType<typeof createQueuedRecallRecord>;
