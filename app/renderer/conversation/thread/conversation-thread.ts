import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { SubmissionFailure } from '../../services/cloud/errors/submission-failure';
import {
  type ActorProjectionEvent,
  actorProjectionReducer,
  createConversationActorState,
} from '../actor/actor-projection-reducer';
import type { ConversationActorState } from '../actor/actor-state';
import type { ConversationThreadStore } from './chat-thread';
import type { PendingSubmission } from './pending-submissions';

type ThreadOperations = Omit<ConversationThreadStore, 'state' | 'messages' | 'queuedCommands'>;

export interface ConversationThread extends ThreadOperations {
  subscribe(listener: () => void): () => void;
}

const failed = (
  commandId: string,
  error: string,
  failure: SubmissionFailure | null = null,
): ActorProjectionEvent => ({
  type: 'submission_failed',
  commandId,
  error,
  failure,
  failedAt: Date.now(),
});

function initialState(
  conversationId: string | null,
  projection: ActorProjection | null,
  pending: readonly PendingSubmission[],
): ConversationActorState {
  const events: ActorProjectionEvent[] = [];
  if (projection && projection.conversation_id === conversationId) {
    events.push({ type: 'projection_applied', projection });
  }
  for (const { command, transcriptAnchorSequence, acceptance, error, failure } of pending) {
    events.push({ type: 'local_submitted', command, transcriptAnchorSequence });
    if (acceptance) {
      events.push({ type: 'receipt_applied', acceptance });
    } else if (error) {
      events.push(failed(command.command_id, error, failure));
    }
  }
  return events.reduce(actorProjectionReducer, createConversationActorState(conversationId));
}

/** Holds the state of one open conversation; every change of it goes through here. */
export function createConversationThread(
  conversationId: string | null,
  projection: ActorProjection | null,
  pending: readonly PendingSubmission[],
  onLocalCommand: (conversationId: string) => void,
): ConversationThread {
  let state = initialState(conversationId, projection, pending);
  const listeners = new Set<() => void>();

  function dispatch(event: ActorProjectionEvent): void {
    const next = actorProjectionReducer(state, event);
    if (next === state) return;
    state = next;
    for (const listener of [...listeners]) listener();
  }

  return {
    readState: () => state,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    localCommandSubmitted(command) {
      onLocalCommand(command.conversation_id);
      dispatch({ type: 'exit_search_window' });
      dispatch({ type: 'local_submitted', command });
    },
    restorePendingCommand: (command) => dispatch({ type: 'local_submitted', command }),
    submissionFailed: (commandId, error, failure) => dispatch(failed(commandId, error, failure)),
    submissionReconciling: (commandId) => dispatch({ type: 'submission_reconciling', commandId }),
    submissionRejected: (commandId) => dispatch({ type: 'submission_rejected', commandId }),
    applyReceipt: (acceptance) => dispatch({ type: 'receipt_applied', acceptance }),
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
    reset: (nextConversationId = null) =>
      dispatch({ type: 'reset', conversationId: nextConversationId }),
    applySearchWindow: (window) => dispatch({ type: 'search_window', window }),
    exitSearchWindow: () => dispatch({ type: 'exit_search_window' }),
  };
}
