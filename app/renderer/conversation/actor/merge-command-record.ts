import type {
  ActorCommand,
  ActorCommandRecord,
  ActorSnapshot,
} from '../../services/cloud/actors/actor-records';
import {
  addMissingRetriedCommandId,
  commandStateRank,
  compareSnapshotCursors,
  isTerminalCommandState,
  isTerminalSnapshot,
  sameActorCommand,
} from './actor-command';
import type { ActorCommandEntry, ConversationActorState } from './actor-state';
import { isSameJson } from './same-json';
import { withChanges } from './with-changes';

/** A state whose map of commands is a copy that may be modified. */
export interface MutableActorState extends ConversationActorState {
  commandsById: Map<string, ActorCommandEntry>;
}

const SUGGESTIONS = 'next_actions';

const hasSuggestions = ({ units }: ActorSnapshot) => units.some(({ type }) => type === SUGGESTIONS);
const withoutSuggestions = (snapshot: ActorSnapshot) => ({
  ...snapshot,
  units: snapshot.units.filter(({ type }) => type !== SUGGESTIONS),
});

const conflict = (reason: string) => ({ conflict: reason });

type MergeDecision = 'merge' | 'ignore' | { conflict: string };

/** Decides whether a newly received version of an answer may replace the current one. */
function decideSnapshotMerge(
  current: ActorSnapshot,
  updated: ActorSnapshot,
  commandId: string,
): MergeDecision {
  const age = compareSnapshotCursors(updated, current);
  if (age < 0) return 'ignore';
  if (age > 0 || isSameJson(updated, current)) return 'merge';
  // A difference in the suggestions isn't a conflict, because the service adds them after the answer is complete.
  if (isSameJson(withoutSuggestions(updated), withoutSuggestions(current))) {
    return hasSuggestions(current) && !hasSuggestions(updated) ? 'ignore' : 'merge';
  }
  const { incarnation, revision } = updated.actor_cursor;
  return conflict(`Conflicting actor snapshot cursor ${incarnation}:${revision} for ${commandId}`);
}

/** Decides how to merge a record from the service into a command that this window already knows. */
function decideMerge(current: ActorCommandEntry, record: ActorCommandRecord): MergeDecision {
  const { command, snapshot } = record;
  const { command_id } = command;
  if (!sameActorCommand(current.command, command)) {
    return conflict(`Immutable actor command conflict for ${command_id}`);
  }
  if (current.snapshot && snapshot) {
    const decision = decideSnapshotMerge(current.snapshot, snapshot, command_id);
    if (decision !== 'merge') return decision;
  }

  const hasEnded = isTerminalCommandState(current.state);
  const isAnswered = isTerminalSnapshot(current.snapshot);
  if (hasEnded && !isTerminalCommandState(record.state)) return 'ignore';
  if (isAnswered && !isTerminalSnapshot(snapshot)) return 'ignore';
  const changesFinalState = hasEnded && current.state !== record.state;
  const changesFinalAnswer = isAnswered && current.snapshot?.status !== snapshot?.status;
  return changesFinalState || changesFinalAnswer
    ? conflict(`Conflicting terminal actor outcome for ${command_id}`)
    : 'merge';
}

/** Returns the current value if the new one is equal, so that unchanged objects keep their identity. */
const keepIfEqual = <T>(current: T | undefined, updated: T): T =>
  current !== undefined && isSameJson(current, updated) ? current : updated;

const newEntry = (command: ActorCommand, localOrdinal: number): ActorCommandEntry => ({
  command,
  actorSequence: null,
  executionSequence: null,
  transcriptAnchorSequence: null,
  state: 'submitting',
  userMessageId: null,
  assistantMessageId: null,
  interruptReserved: false,
  interruptDeferred: false,
  deliveredToCommandId: null,
  canceledBy: null,
  snapshot: null,
  turnStartedAt: null,
  turnElapsedMs: null,
  submissionFailedAt: null,
  localOrdinal,
  submissionError: null,
  submissionFailure: null,
  optimisticQueued: false,
  steeringIntent: null,
  queueMutation: null,
  queueMutationPromotionSequence: null,
  latestPromotionOutcome: null,
});

export const localEntry = (
  command: ActorCommand,
  localOrdinal: number,
  place: Pick<ActorCommandEntry, 'transcriptAnchorSequence' | 'optimisticQueued'>,
): ActorCommandEntry => ({ ...newEntry(command, localOrdinal), ...place });

export const getExecutionSequenceNumber = (record: ActorCommandRecord): number | null =>
  record.execution_sequence ?? record.snapshot?.execution_sequence ?? null;

function clearFinishedQueueMutation(
  current: ActorCommandEntry,
  isQueued: boolean,
  outcome: ActorCommandEntry['latestPromotionOutcome'],
): Partial<ActorCommandEntry> {
  const isRefused =
    current.queueMutation === 'steering' &&
    outcome?.applied === false &&
    outcome.actor_sequence > (current.queueMutationPromotionSequence ?? 0);
  if (isQueued && !isRefused) return {};
  return { steeringIntent: null, queueMutation: null, queueMutationPromotionSequence: null };
}

const withAuthor = (author_id: string, command: ActorCommand): ActorCommand =>
  command.author_id === author_id ? command : { ...command, author_id };

function mergeIntoEntry(
  current: ActorCommandEntry,
  record: ActorCommandRecord,
  overwrite: boolean,
): ActorCommandEntry {
  const snapshot = keepSnapshot(current.snapshot, record.snapshot);
  const isQueued = record.state === 'pending' && !record.interrupt_reserved;
  const isOlderState = commandStateRank(record.state) < commandStateRank(current.state);
  // Uses default values instead of `??`. If a value is undefined, the current one is kept; if it is null, it replaces
  // the current one.
  const {
    latest_promotion_outcome = current.latestPromotionOutcome,
    turn_started_at = current.turnStartedAt,
    turn_elapsed_ms = current.turnElapsedMs,
  } = record;
  const latestPromotionOutcome = keepIfEqual(
    current.latestPromotionOutcome,
    latest_promotion_outcome,
  );
  return withChanges(current, {
    command: overwrite
      ? keepIfEqual(current.command, addMissingRetriedCommandId(record.command, current.command))
      : withAuthor(record.command.author_id, current.command),
    actorSequence: record.actor_sequence,
    executionSequence: getExecutionSequenceNumber(record) ?? current.executionSequence,
    state: isOlderState && !overwrite ? current.state : record.state,
    userMessageId: record.user_message_id,
    assistantMessageId: record.assistant_message_id,
    interruptReserved: record.interrupt_reserved,
    interruptDeferred: record.interrupt_deferred ?? false,
    deliveredToCommandId: record.delivered_to_command_id ?? null,
    canceledBy: record.canceled_by ?? null,
    snapshot: overwrite ? snapshot : (snapshot ?? current.snapshot),
    turnStartedAt: turn_started_at,
    turnElapsedMs: turn_elapsed_ms,
    submissionError: null,
    submissionFailure: null,
    submissionFailedAt: null,
    optimisticQueued: isQueued && current.optimisticQueued,
    latestPromotionOutcome,
    ...clearFinishedQueueMutation(current, isQueued, latestPromotionOutcome),
  });
}

const keepSnapshot = (current: ActorSnapshot | null, updated: ActorSnapshot | null) =>
  current && updated && compareSnapshotCursors(current, updated) === 0
    ? keepIfEqual(current, updated)
    : updated;

/** Merges the service's record of a command into the state. With `overwrite`, the record replaces conflicting data. */
export function mergeActorCommandRecord(
  state: MutableActorState,
  record: ActorCommandRecord,
  overwrite = false,
): MutableActorState {
  const id = record.command.command_id;
  const current = state.commandsById.get(id);
  if (current && !overwrite) {
    const decision = decideMerge(current, record);
    if (decision === 'ignore') return state;
    // The change conflicts with the current state. Marks the state as degraded, so that the conversation is loaded
    // again.
    if (decision !== 'merge') return withChanges(state, { degraded: decision.conflict });
  }
  const entry = mergeIntoEntry(
    current ?? newEntry(record.command, state.nextLocalOrdinal),
    record,
    overwrite,
  );
  if (entry === current) return state;
  // This map is a copy, so it may be modified.
  state.commandsById.set(id, entry);
  return { ...state, nextLocalOrdinal: state.nextLocalOrdinal + (current ? 0 : 1) };
}

/** Merges several command records into a copy of the state, or returns the same object if they contain nothing new. */
export function mergeCommandRecords(
  state: ConversationActorState,
  records: readonly ActorCommandRecord[],
  overwrite = false,
): ConversationActorState {
  const copy: MutableActorState = { ...state, commandsById: new Map(state.commandsById) };
  const next = records.reduce(
    (before, record) => mergeActorCommandRecord(before, record, overwrite),
    copy,
  );
  return next === copy ? state : next;
}
