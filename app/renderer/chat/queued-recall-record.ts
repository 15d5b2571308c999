import type { QueuedMessageView } from '../conversation/thread/chat-thread';
import { getUnsentTexts } from '../services/kept-texts/texts-of-account';
import { parseStoredRecord } from '../services/navigation/window-storage';
import { createSnapshotStore } from '../services/snapshot-store';

const NOT_SAVED = 'Could not save queued-message recovery. Try again before recalling it.';

/** Parses a stored message. Returns null if it is incomplete, or belongs to another user or conversation. */
function parseRecord(
  text: string | null,
  viewerId: string,
  conversationId: string,
): QueuedMessageView | null {
  const record = parseStoredRecord(text) as Partial<QueuedMessageView> | null;
  const isOwn = record?.authorId === viewerId && record.conversationId === conversationId;
  const isComplete =
    typeof record?.inputId === 'string' &&
    typeof record.content === 'string' &&
    Array.isArray(record.attachmentFilenames) &&
    Array.isArray(record.submittedContextPills);
  return isOwn && isComplete ? (record as QueuedMessageView) : null;
}

/** Stores a queued message while it is moved back to the composer, so that it isn't lost if the window closes. */
export function createUnqueuedMessageStore(viewerId: string, conversationId: string) {
  const drafts = getUnsentTexts(viewerId);
  const current = createSnapshotStore(
    parseRecord(drafts.read('recall', conversationId), viewerId, conversationId),
  );
  const write = (message: QueuedMessageView | null) => {
    drafts.write('recall', conversationId, message && JSON.stringify(message));
    current.publish(message);
  };
  return {
    subscribe: current.subscribe,
    read: current.getSnapshot,
    async save(message: QueuedMessageView): Promise<void> {
      write(message);
      const isSaved = await drafts.save();
      if (isSaved) return;
      write(null);
      throw new Error(NOT_SAVED);
    },
    clear: () => write(null),
  };
}

export type QueuedRecallRecord = ReturnType<typeof createUnqueuedMessageStore>;
