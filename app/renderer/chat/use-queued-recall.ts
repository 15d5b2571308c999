/*
 * Moves the viewer's newest queued message back to the composer. The caller can start this through
 * the returned function, and two effects start it by themselves: one continues a move that the
 * record still holds, the other runs a recall that had to wait until the message was submitted.
 * Both use the same `recall`, and the refs keep two runs from overlapping.
 */
import { useCallback, useEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import type { QueuedMessageView } from '../conversation/thread/chat-thread';
import { useLatest } from '../kit/use-latest';
import { createUnqueuedMessageStore } from './queued-recall-record';
import { moveLatestQueuedMessageToComposer, type RecallInputs } from './recall-queued-message';

const NOT_RECALLED = 'Could not recall the queued message. Press Up again to retry.';
const nothing = () => () => {};

interface UnqueueMessageInputs
  extends Omit<RecallInputs, 'conversationId' | 'record' | 'newestQueued' | 'isGone'> {
  viewerId: string;
  conversationId: string | null;
  queuedMessages: readonly QueuedMessageView[];
  restoreDraft(scopeKey: null, text: string): void;
}

/** Returns a function that moves the latest queued message back to the composer, or undefined if there is none. */
export function useUnqueueMessage(
  inputs: UnqueueMessageInputs,
): (() => Promise<string | null>) | undefined {
  const { viewerId, conversationId, queuedMessages } = inputs;
  const record = useMemo(
    () => (conversationId ? createUnqueuedMessageStore(viewerId, conversationId) : null),
    [viewerId, conversationId],
  );
  const interrupted = useSyncExternalStore(record ? record.subscribe : nothing, () =>
    record ? record.read() : null,
  );
  // Skips steering messages and those of other authors. In a queue of own, own, foreign, the
  // second message is chosen.
  const newestQueued =
    queuedMessages.findLast(
      ({ status, authorId }) => status !== 'steering' && authorId === viewerId,
    ) ?? null;
  const latest = useLatest({ ...inputs, newestQueued });
  const isRecalling = useRef(false);
  const awaitedId = useRef<string | null>(null);
  const isGone = useRef(false);
  useEffect(() => {
    // Set back here and not only in `useRef`, because React's Strict Mode runs the cleanup and
    // then the effect again with the same refs.
    isGone.current = false;
    return () => {
      isGone.current = true;
    };
  }, []);

  const recall = useCallback(async () => {
    if (isRecalling.current || !conversationId || !record) return null;
    const { newestQueued } = latest();
    // A message that is still being submitted isn't moved yet. Its ID is noted, and the last
    // effect starts the recall once the status is `queued`. If the record holds an interrupted
    // move, that one is continued without waiting.
    if (newestQueued?.status === 'submitting' && !record.read()) {
      awaitedId.current = newestQueued.inputId;
      return null;
    }
    isRecalling.current = true;
    try {
      return await moveLatestQueuedMessageToComposer({
        ...latest(),
        conversationId,
        record,
        isGone: () => isGone.current,
      });
    } catch (error) {
      latest().showError((error as Error).message || NOT_RECALLED);
      return null;
    } finally {
      isRecalling.current = false;
    }
  }, [conversationId, record, latest]);

  // An effect has no caller that takes the returned text, so it is put into the draft here.
  const recallLater = useCallback(
    () => void recall().then((text) => text && latest().restoreDraft(null, text)),
    [recall, latest],
  );
  // If the page was closed while a queued message was being moved back to the composer, finishes moving it.
  useEffect(() => {
    if (record?.read()) recallLater();
  }, [record, recallLater]);
  useEffect(() => {
    if (newestQueued?.status !== 'queued' || newestQueued.inputId !== awaitedId.current) return;
    // Cleared before the recall, so that the next change of the queue doesn't start it a second
    // time.
    awaitedId.current = null;
    recallLater();
  }, [newestQueued, recallLater]);
  return interrupted || newestQueued ? recall : undefined;
}
