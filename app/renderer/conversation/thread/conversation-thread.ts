/*
 * Holds the state of one conversation in a snapshot store and turns each change into an event for
 * `actorProjectionReducer`. The functions of the thread contain almost no logic of their own, so
 * the rules for merging projections, receipts and local prompts belong to the reducer. A new
 * thread first applies its initial projection and then restores the unconfirmed prompts, because
 * restoring depends on what the service already knows. Readers use `readState` and `subscribe`.
 */
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { createSnapshotStore } from '../../services/snapshot-store';
import {
  type ActorProjectionEvent,
  actorProjectionReducer,
  createConversationActorState,
} from '../actor/actor-projection-reducer';
import { parseTimestamp } from '../rows/parse-timestamp';
import type { ConversationThreadStore } from './chat-thread';
import type { PendingSubmission } from './pending-submissions';

export type ConversationThread = Omit<
  ConversationThreadStore,
  'state' | 'messages' | 'liveMessages' | 'queuedCommands'
>;

export function restorePendingPrompts(
  thread: ConversationThread,
  pending: readonly PendingSubmission[],
): void {
  for (const { command, transcriptAnchorSequence, acceptance, error, failure } of pending) {
    // The prompt has to be in the thread before a receipt or an error can refer to it.
    thread.restorePendingCommand(command, transcriptAnchorSequence);
    // Read after restoring, because the thread may already know this command in a later state. An
    // old error must not overwrite that state.
    const restoredEntry = thread.readState().commandsById.get(command.command_id);
    // If the service has confirmed the command, apply the confirmation. Otherwise, restore the stored error, unless the
    // service has received the command in the meantime.
    if (acceptance) thread.applyReceipt(acceptance);
    else if (error && restoredEntry?.state === 'submitting') {
      // Uses the time when the prompt was sent, because the time of the failure isn't stored.
      const failedAt = parseTimestamp(command.created_at) ?? undefined;
      // If the timestamp can't be parsed into a time, `failedAt` is undefined and
      // `submissionFailed` uses the current time instead.
      thread.submissionFailed(command.command_id, error, failure, failedAt);
    }
  }
}

/** Creates the state of one open conversation, with the functions that change it. */
export function createConversationThread(
  conversationId: string | null,
  initialProjection: ActorProjection | null,
  unconfirmedPrompts: readonly PendingSubmission[],
  onCommandSubmitted: (conversationId: string) => void,
): ConversationThread {
  const store = createSnapshotStore(createConversationActorState(conversationId));
  // Passes a function to the store, so an event is reduced from the state that is current at that
  // moment.
  const dispatch = (event: ActorProjectionEvent) =>
    store.publish((state) => actorProjectionReducer(state, event));

  const thread: ConversationThread = {
    readState: store.getSnapshot,
    subscribe: store.subscribe,
    localCommandSubmitted(command) {
      onCommandSubmitted(command.conversation_id);
      // Leaves the search window before the prompt is added, so that the new prompt appears among
      // the newest turns.
      dispatch({ type: 'exit_search_window' });
      dispatch({ type: 'local_submitted', command });
    },
    // Sends the same event as a new prompt, but doesn't call `onCommandSubmitted` or leave the
    // search window, because the user hasn't sent anything just now.
    restorePendingCommand: (command, transcriptAnchorSequence) =>
      dispatch({ type: 'local_submitted', command, transcriptAnchorSequence }),
    submissionFailed: (commandId, error, failure, failedAt = Date.now()) =>
      dispatch({
        type: 'submission_failed',
        commandId,
        error,
        failure: failure ?? null,
        failedAt,
      }),
    submissionReconciling: (commandId) => dispatch({ type: 'submission_reconciling', commandId }),
    submissionRejected: (commandId) => dispatch({ type: 'submission_rejected', commandId }),
    applyReceipt: (acceptance) => dispatch({ type: 'receipt_applied', acceptance }),
    // The random part gives each attempt its own request ID, even if the same command is steered
    // twice.
    markQueuedCommandSteering: (commandId) =>
      dispatch({
        type: 'queued_steer_requested',
        commandId,
        requestId: `promote:${commandId}:${crypto.randomUUID()}`,
      }),
    markQueuedSteerDispatched: (commandId) =>
      dispatch({ type: 'queued_steer_dispatched', commandId }),
    markQueuedCommandDeleting: (commandId) =>
      dispatch({ type: 'queued_delete_requested', commandId }),
    restoreQueuedCommand: (commandId) => dispatch({ type: 'queued_mutation_failed', commandId }),
    applyProjection: (applied, source) =>
      dispatch({ type: 'projection_applied', projection: applied, source }),
    requestProjectionSync: (demand) => dispatch({ type: 'projection_sync_requested', ...demand }),
    applyProjectionSync: (requestId, applied) =>
      dispatch({ type: 'projection_sync_applied', requestId, projection: applied }),
    failProjectionSync: (requestId, targetRevisionAtStart, retryUnversioned = false) =>
      dispatch({
        type: 'projection_sync_failed',
        requestId,
        targetRevisionAtStart,
        retryUnversioned,
      }),
    // Without an argument, the thread is left with no conversation.
    reset: (nextConversationId = null) =>
      dispatch({ type: 'reset', conversationId: nextConversationId }),
    applySearchWindow: (window) => dispatch({ type: 'search_window', window }),
    exitSearchWindow: () => dispatch({ type: 'exit_search_window' }),
  };
  // A projection of another conversation is ignored. If `conversationId` is null, no projection
  // matches.
  if (initialProjection && initialProjection.conversation_id === conversationId) {
    thread.applyProjection(initialProjection);
  }
  restorePendingPrompts(thread, unconfirmedPrompts);
  return thread;
}
