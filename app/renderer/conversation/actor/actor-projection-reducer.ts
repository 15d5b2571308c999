/*
 * Computes the next state of one conversation from the current state and an event, without side
 * effects. A command sent from this window enters as an entry whose `actorSequence` is null, and
 * receipts or projections from the service later merge into that entry by command ID. Projections
 * take three paths: live updates must follow the known revision, history pages add only older
 * turns, and sync responses overwrite local records. The revision guards stale data, while
 * `degraded` records a conflict that a checkpoint from a sync can resolve.
 */
import type {
  ActorCommand,
  ActorProjection,
  CommandReceipt,
} from '../../services/cloud/actors/actor-records';
import type { SubmissionFailure } from '../../services/cloud/errors/submission-failure';
import { sameActorCommand } from './actor-command';
import type { ActorCommandEntry, ConversationActorState, SearchWindow } from './actor-state';
import {
  markQueuedPromptToSendNow,
  setQueueMutation,
  updateCommandEntry,
  wouldQueueLocally,
} from './command-queue';
import {
  getExecutionSequenceNumber,
  localEntry,
  mergeCommandRecords,
} from './merge-command-record';
import {
  clearSyncRequestIfUpToDate,
  coalesceProjectionSync,
  type FailedSync,
  failProjectionSync,
  getConversationRevision,
  markCloudSyncComplete,
  type ProjectionSyncOptions,
} from './projection-sync';
import { withChanges } from './with-changes';

/** Everything that can change a conversation's state, in this window or in the cloud service. */
export type ActorProjectionEvent =
  | { type: 'reset'; conversationId: string | null }
  | { type: 'search_window'; window: SearchWindow }
  | { type: 'exit_search_window' }
  | {
      type: 'local_submitted';
      command: ActorCommand;
      /**
       * If left out, the highest execution sequence known at submission is used: after turn 4, the
       * anchor is 4. An explicit null is stored as null.
       */
      transcriptAnchorSequence?: number | null;
    }
  | {
      type: 'submission_failed';
      commandId: string;
      error: string;
      failure: SubmissionFailure | null;
      /** The time of the failure, in milliseconds since 1970. */
      failedAt: number;
    }
  | { type: 'submission_reconciling'; commandId: string }
  | { type: 'submission_rejected'; commandId: string }
  | { type: 'receipt_applied'; acceptance: CommandReceipt }
  | { type: 'queued_steer_requested'; commandId: string; requestId?: string }
  | { type: 'queued_steer_dispatched'; commandId: string }
  | { type: 'queued_delete_requested'; commandId: string }
  | { type: 'queued_mutation_failed'; commandId: string }
  | { type: 'projection_applied'; projection: ActorProjection; source?: 'history_page' }
  | ({ type: 'projection_sync_requested' } & ProjectionSyncOptions)
  | { type: 'projection_sync_applied'; requestId: number; projection: ActorProjection }
  | ({ type: 'projection_sync_failed' } & FailedSync);

export const createConversationActorState = (
  conversationId: string | null = null,
): ConversationActorState => ({
  searchWindow: null,
  conversationId,
  commandsById: new Map(),
  control: null,
  hasMore: false,
  historyComplete: false,
  acceptedRecoveryGeneration: 0,
  nextLocalOrdinal: 1,
  degraded: null,
  projectionSync: null,
  nextProjectionSyncId: 1,
});

/**
 * Scans all entries because the map isn't in execution order: a history page adds older turns
 * after newer ones. Returns 0 if no command has an execution sequence, which `trimHistoryGap`
 * takes to mean that there is no known history.
 */
export function maxExecutionSequence({ commandsById }: ConversationActorState): number {
  let highest = 0;
  for (const { executionSequence } of commandsById.values()) {
    highest = Math.max(highest, executionSequence ?? 0);
  }
  return highest;
}

/**
 * A state without a conversation ID accepts data from any conversation. Local submissions and
 * projections then set the ID, so later data must match it.
 */
const isOtherConversation = (state: ConversationActorState, conversationId: string) =>
  state.conversationId !== null && state.conversationId !== conversationId;

/**
 * If turns are missing between the known history and a checkpoint, removes the older known turns, so that the
 * transcript has no gap. Keeps commands that are still waiting.
 */
function trimHistoryGap(
  state: ConversationActorState,
  { kind, has_more, commands, control }: ActorProjection,
): ConversationActorState {
  if (kind !== 'checkpoint' || !has_more) return state;
  const newestKnown = maxExecutionSequence(state);
  // Queued commands have no execution sequence. Their nulls must go, because `Math.min` would
  // count them as 0 and hide the gap.
  const sequences = commands
    .map(getExecutionSequenceNumber)
    .filter((sequence) => sequence !== null);
  // With turns known up to 5, a checkpoint that starts at 6 continues them, but one that starts at
  // 8 leaves out 6 and 7, as 8 > 5 + 1. The length check is needed because `Math.min` of nothing
  // is Infinity, which would look like a gap.
  const hasGap =
    newestKnown > 0 && sequences.length > 0 && Math.min(...sequences) > newestKnown + 1;
  if (!hasGap) return state;

  const newestInCheckpoint = Math.max(...commands.map(({ actor_sequence }) => actor_sequence));
  // Entries with an execution sequence lie before the gap, so they are dropped. If the
  // checkpoint's newest command is 10, a waiting command 12 stays because the checkpoint doesn't
  // cover it yet, and command 9 stays only if the control still lists it as pending.
  // Unacknowledged commands stay too, or the user's unsent prompt would vanish.
  const isWaiting = (id: string, { actorSequence, executionSequence }: ActorCommandEntry) => {
    if (executionSequence !== null) return false;
    const isNewerThanCheckpoint = actorSequence === null || actorSequence > newestInCheckpoint;
    return isNewerThanCheckpoint || control.pending_command_ids.includes(id);
  };
  const waitingCommands = [...state.commandsById].filter(([id, entry]) => isWaiting(id, entry));
  // `withHistoryEnd` never turns `historyComplete` off, so it must be cleared here. Otherwise
  // `hasMore` would stay false and the removed turns would seem not to exist.
  return { ...state, commandsById: new Map(waitingCommands), historyComplete: false };
}

/**
 * Once the start of the history has been reached, it stays reached: a later checkpoint with only
 * recent turns and `has_more` set still gives `hasMore` false. A degraded state keeps its current
 * values.
 */
function withHistoryEnd(
  state: ConversationActorState,
  { kind, has_more }: ActorProjection,
): ConversationActorState {
  if (kind !== 'checkpoint' || state.degraded !== null) return state;
  const historyComplete = state.historyComplete || !has_more;
  return withChanges(state, { historyComplete, hasMore: has_more && !historyComplete });
}

/** Adds a page of older turns to the state. */
function applyHistoryPage(
  state: ConversationActorState,
  page: ActorProjection,
): ConversationActorState {
  const { conversation_id: conversationId, commands } = page;
  if (isOtherConversation(state, conversationId)) return state;
  // Takes over only the page's commands, not its `control`, so loading old turns can't change the
  // queue or the running command. The revision isn't compared either, and no gap is trimmed.
  const merged = withChanges(mergeCommandRecords(state, commands), { conversationId });
  return withHistoryEnd(merged, page);
}

/**
 * Applies an update from the cloud service. If earlier updates are missing, requests the conversation's current state
 * instead.
 */
function applyProjection(
  state: ConversationActorState,
  projection: ActorProjection,
): ConversationActorState {
  const { conversation_id: conversationId, kind, prev_revision, control, commands } = projection;
  if (isOtherConversation(state, conversationId)) return state;
  const currentRevision = getConversationRevision(state);
  const isNewer = control.revision > currentRevision;
  // At revision 4, a frame 7 with `prev_revision` 6 shows that something between 4 and 6 was
  // missed. Its commands aren't merged, and a sync up to revision 7 is requested. With
  // `prev_revision` 4 it would be applied. A missing `prev_revision` counts as 0 and so doesn't
  // reveal a gap.
  if (kind === 'frame' && isNewer && (prev_revision ?? 0) > currentRevision) {
    return coalesceProjectionSync(state, { targetRevision: control.revision });
  }
  // Revision 0 outside a checkpoint means that there is no usable control. The commands are still
  // merged, but the current control stays and the age check is skipped.
  const hasControl = kind === 'checkpoint' || control.revision > 0;
  if (hasControl && control.revision < currentRevision) return state;

  const replacesControl = hasControl && (isNewer || !state.control);
  // Trimming must come before merging. Afterwards the highest known sequence would include the
  // checkpoint's own turns, and the gap could no longer be detected.
  const merged = withChanges(mergeCommandRecords(trimHistoryGap(state, projection), commands), {
    conversationId,
    control: replacesControl ? control : state.control,
  });
  const next = withHistoryEnd(merged, projection);
  // If the merge has found a conflict, a pending sync request must survive, because its response
  // can resolve the conflict.
  return hasControl && next.degraded === null ? clearSyncRequestIfUpToDate(next, projection) : next;
}

/**
 * Replaces the local command records with the records from the cloud service. Ignores a response that is older than the
 * local state, unless the local state is known to be inconsistent (`degraded`).
 */
function applyCheckpoint(
  state: ConversationActorState,
  projection: ActorProjection,
): ConversationActorState {
  const { conversation_id: conversationId, kind, control, commands } = projection;
  if (kind === 'frame' || isOtherConversation(state, conversationId)) return state;
  const isCheckpoint = kind === 'checkpoint';
  // At local revision 9, a checkpoint with revision 8 is normally ignored, but a degraded state
  // accepts it. Other kinds of response can't clear `degraded`.
  const resolvesConflict = isCheckpoint && state.degraded !== null;
  const isOutdated = control.revision < getConversationRevision(state);
  if (isOutdated && !resolvesConflict) return state;

  // Passing `true` skips the conflict checks, so a record can even move a command back to an
  // earlier state. Entries that the response doesn't mention stay, unless trimming removes them.
  const merged = withChanges(
    mergeCommandRecords(trimHistoryGap(state, projection), commands, true),
    { conversationId, control, degraded: isCheckpoint ? null : state.degraded },
  );
  if (merged.degraded !== null) return merged;
  return {
    ...withHistoryEnd(merged, projection),
    acceptedRecoveryGeneration: merged.acceptedRecoveryGeneration + 1,
  };
}

/**
 * Adds a command that this window is sending. If the cloud service already has a command with the same ID but other
 * content, records an error in `degraded`.
 */
function addLocalCommand(
  state: ConversationActorState,
  command: ActorCommand,
  anchor: number | null | undefined,
): ConversationActorState {
  if (isOtherConversation(state, command.conversation_id)) return state;
  const currentEntry = state.commandsById.get(command.command_id);
  if (currentEntry && sameActorCommand(currentEntry.command, command)) return state;
  // An unacknowledged command may still change its content. It keeps its ordinal, anchor and
  // state. A missing entry gives undefined here, not null, and is added below.
  if (currentEntry?.actorSequence === null) {
    return changeUnacknowledged(state, command.command_id, { command });
  }
  if (currentEntry) {
    return withChanges(state, {
      degraded: `Immutable actor command conflict for ${command.command_id}`,
    });
  }
  const entry = localEntry(command, state.nextLocalOrdinal, {
    transcriptAnchorSequence: anchor === undefined ? maxExecutionSequence(state) : anchor,
    optimisticQueued: wouldQueueLocally(state, command),
  });
  // The ordinal sorts queued prompts that have no `actorSequence` yet, so each new command must
  // use up one.
  return {
    ...state,
    conversationId: command.conversation_id,
    commandsById: new Map(state.commandsById).set(command.command_id, entry),
    nextLocalOrdinal: state.nextLocalOrdinal + 1,
  };
}

/**
 * Guards against late events: once the service has acknowledged a command, a delayed failure or
 * retry event from this window no longer changes it.
 */
const changeUnacknowledged = (
  state: ConversationActorState,
  commandId: string,
  changes: Partial<ActorCommandEntry>,
) =>
  updateCommandEntry(state, commandId, (entry) =>
    entry.actorSequence === null ? withChanges(entry, changes) : entry,
  );

function rejectSubmission(state: ConversationActorState, commandId: string) {
  // Covers two cases: an acknowledged command has a number here and a missing one has undefined,
  // so neither is removed.
  if (state.commandsById.get(commandId)?.actorSequence !== null) return state;
  const commandsById = new Map(state.commandsById);
  commandsById.delete(commandId);
  return { ...state, commandsById };
}

/** Applies the actor's confirmation that it has received a command. */
function applyReceipt(state: ConversationActorState, { stored }: CommandReceipt) {
  const { command, latest_snapshot, ...rest } = stored;
  if (isOtherConversation(state, command.conversation_id)) return state;
  const currentEntry = state.commandsById.get(command.command_id);
  // A null execution sequence or snapshot doesn't erase a known one, because the merge without
  // `overwrite` falls back to the current value.
  const record = {
    ...rest,
    command,
    execution_sequence: rest.execution_sequence ?? null,
    latest_promotion_outcome: rest.latest_promotion_outcome ?? null,
    snapshot: latest_snapshot ?? null,
    // A receipt may be older than the current entry, so it can turn these two flags on, but never off.
    interrupt_reserved: rest.interrupt_reserved || (currentEntry?.interruptReserved ?? false),
    interrupt_deferred: rest.interrupt_deferred || (currentEntry?.interruptDeferred ?? false),
  };
  return mergeCommandRecords(state, [record]);
}

/**
 * Returns a conversation's state after an event, or the same object if nothing has changed. All changes of the state
 * happen here.
 */
export function actorProjectionReducer(
  state: ConversationActorState,
  event: ActorProjectionEvent,
): ConversationActorState {
  switch (event.type) {
    case 'reset':
      return createConversationActorState(event.conversationId);
    case 'search_window':
      // Compares strictly, so a window that arrives after the user has changed conversation is
      // dropped, as is one that arrives before the conversation has an ID.
      return event.window.projection.conversation_id === state.conversationId
        ? { ...state, searchWindow: event.window }
        : state;
    case 'exit_search_window':
      return withChanges(state, { searchWindow: null });
    case 'local_submitted':
      return addLocalCommand(state, event.command, event.transcriptAnchorSequence);
    case 'submission_failed':
      return changeUnacknowledged(state, event.commandId, {
        state: 'submission_failed',
        submissionError: event.error,
        submissionFailure: event.failure,
        submissionFailedAt: event.failedAt,
      });
    case 'submission_reconciling':
      return changeUnacknowledged(state, event.commandId, {
        state: 'submitting',
        submissionError: null,
        submissionFailure: null,
        submissionFailedAt: null,
      });
    case 'submission_rejected':
      return rejectSubmission(state, event.commandId);
    case 'receipt_applied':
      return applyReceipt(state, event.acceptance);
    case 'queued_steer_requested':
      return markQueuedPromptToSendNow(state, event.commandId, event.requestId);
    case 'queued_steer_dispatched':
      // Returns the same entry if there is no intent or it is already dispatched, so a repeated
      // event leaves the state object unchanged.
      return updateCommandEntry(state, event.commandId, (entry) =>
        entry.steeringIntent && !entry.steeringIntent.dispatched
          ? { ...entry, steeringIntent: { ...entry.steeringIntent, dispatched: true } }
          : entry,
      );
    case 'queued_delete_requested':
      return setQueueMutation(state, event.commandId, 'deleting');
    case 'queued_mutation_failed':
      return setQueueMutation(state, event.commandId, null);
    case 'projection_applied':
      return event.source === 'history_page'
        ? applyHistoryPage(state, event.projection)
        : applyProjection(state, event.projection);
    case 'projection_sync_requested':
      return coalesceProjectionSync(state, event);
    case 'projection_sync_applied':
      // Only the response to the current request counts: while request 3 is pending, response 2 is
      // dropped. The request is completed even if `applyCheckpoint` ignores the projection as
      // outdated.
      return state.projectionSync?.id === event.requestId
        ? markCloudSyncComplete(applyCheckpoint(state, event.projection))
        : state;
    case 'projection_sync_failed':
      return failProjectionSync(state, event);
    default:
      return state;
  }
}
