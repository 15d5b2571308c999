import type { QueuedMessageView } from '../conversation/thread/chat-thread';
import { keptTexts } from '../services/kept-texts/texts-of-account';
import { parseStoredRecord } from '../services/navigation/window-storage';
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
  const kept = keptTexts(viewerId);
  const held = createSnapshotStore(
    parseRecord(kept.read('recall', conversationId), viewerId, conversationId),
  );
  const write = (message: QueuedMessageView | null) => {
    kept.write('recall', conversationId, message && JSON.stringify(message));
    held.publish(message);
  };
  return {
    subscribe: held.subscribe,
    read: held.getSnapshot,
    async save(message: QueuedMessageView): Promise<void> {
      write(message);
      if (await kept.save()) return;
      write(null);
      throw new Error(NOT_SAVED);
    },
    clear: () => write(null),
  };
}

export type QueuedRecallRecord = ReturnType<typeof createQueuedRecallRecord>;
