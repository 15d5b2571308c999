import type {
  ActorCommand,
  ActorCommandRecord,
  ActorSnapshot,
} from '../../services/cloud/actors/actor-records';
import {
  commandStateRank,
  compareSnapshotCursors,
  isTerminalCommandState,
  isTerminalSnapshot,
  sameActorCommand,
  withRetriedCommand,
} from './actor-command';
import type { ActorCommandEntry, ConversationActorState } from './actor-state';
import { isSameJson } from './same-json';
import { withChanges } from './with-changes';

/** A state whose commands are a copy that is being written. */
export interface StateInMerge extends ConversationActorState {
  commandsById: Map<string, ActorCommandEntry>;
}

const SUGGESTIONS = 'next_actions';

const suggests = ({ units }: ActorSnapshot) => units.some(({ type }) => type === SUGGESTIONS);
const withoutSuggestions = (snapshot: ActorSnapshot) => ({
  ...snapshot,
  units: snapshot.units.filter(({ type }) => type !== SUGGESTIONS),
});

const conflict = (reason: string) => ({ conflict: reason });

/** Whether a record that was not asked for may change what is held, or contradicts it. */
function judge(
  held: ActorCommandEntry,
  record: ActorCommandRecord,
): 'merge' | 'ignore' | { conflict: string } {
  const { command_id } = record.command;
  if (!sameActorCommand(held.command, record.command)) {
    return conflict(`Immutable actor command conflict for ${command_id}`);
  }
  const { snapshot } = record;
  if (held.snapshot && snapshot) {
    const age = compareSnapshotCursors(snapshot, held.snapshot);
    if (age < 0) return 'ignore';
    if (age === 0 && !isSameJson(snapshot, held.snapshot)) {
      // Suggestions are added to an answer that is complete already.
      if (!isSameJson(withoutSuggestions(snapshot), withoutSuggestions(held.snapshot))) {
        const { incarnation, revision } = snapshot.actor_cursor;
        return conflict(
          `Conflicting actor snapshot cursor ${incarnation}:${revision} for ${command_id}`,
        );
      }
      if (suggests(held.snapshot) && !suggests(snapshot)) return 'ignore';
    }
  }
  const isOver = isTerminalCommandState(held.state);
  const isAnswered = isTerminalSnapshot(held.snapshot);
  if (isOver && !isTerminalCommandState(record.state)) return 'ignore';
  if (isAnswered && !isTerminalSnapshot(snapshot)) return 'ignore';
  if (
    (isOver && held.state !== record.state) ||
    (isAnswered && held.snapshot?.status !== snapshot?.status)
  ) {
    return conflict(`Conflicting terminal actor outcome for ${command_id}`);
  }
  return 'merge';
}

/** The new value, or the held one where both say the same: what did not change keeps its identity. */
const keepSame = <T>(held: T | undefined, next: T): T =>
  held !== undefined && isSameJson(held, next) ? held : next;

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

/** The command as this window sends it, which nobody has answered yet. */
export const localEntry = (
  command: ActorCommand,
  localOrdinal: number,
  place: Pick<ActorCommandEntry, 'transcriptAnchorSequence' | 'optimisticQueued'>,
): ActorCommandEntry => ({ ...newEntry(command, localOrdinal), ...place });

export const executionSequenceOf = (record: ActorCommandRecord): number | null =>
  record.execution_sequence ?? record.snapshot?.execution_sequence ?? null;

/** What the user wants with a waiting prompt stands until it no longer waits or the actor says no. */
function queueChange(
  held: ActorCommandEntry,
  waits: boolean,
  outcome: ActorCommandEntry['latestPromotionOutcome'],
): Partial<ActorCommandEntry> {
  const isRefused =
    held.queueMutation === 'steering' &&
    outcome?.applied === false &&
    outcome.actor_sequence > (held.queueMutationPromotionSequence ?? 0);
  return waits && !isRefused
    ? {}
    : { steeringIntent: null, queueMutation: null, queueMutationPromotionSequence: null };
}

/** The service says who speaks; all else is as it was sent. */
const inNameOf = (author_id: string, command: ActorCommand): ActorCommand =>
  command.author_id === author_id ? command : { ...command, author_id };

function merged(
  held: ActorCommandEntry,
  record: ActorCommandRecord,
  forced: boolean,
): ActorCommandEntry {
  const snapshot = keepSnapshot(held.snapshot, record.snapshot);
  const outcome =
    record.latest_promotion_outcome === undefined
      ? held.latestPromotionOutcome
      : keepSame(held.latestPromotionOutcome, record.latest_promotion_outcome);
  const waits = record.state === 'pending' && !record.interrupt_reserved;
  const movesBack = commandStateRank(held.state) > commandStateRank(record.state);
  return withChanges(held, {
    command: forced
      ? keepSame(held.command, withRetriedCommand(record.command, held.command))
      : inNameOf(record.command.author_id, held.command),
    actorSequence: record.actor_sequence,
    executionSequence: executionSequenceOf(record) ?? held.executionSequence,
    state: movesBack && !forced ? held.state : record.state,
    userMessageId: record.user_message_id,
    assistantMessageId: record.assistant_message_id,
    interruptReserved: record.interrupt_reserved,
    interruptDeferred: record.interrupt_deferred ?? false,
    deliveredToCommandId: record.delivered_to_command_id ?? null,
    canceledBy: record.canceled_by ?? null,
    snapshot: forced ? snapshot : (snapshot ?? held.snapshot),
    turnStartedAt:
      record.turn_started_at === undefined ? held.turnStartedAt : record.turn_started_at,
    turnElapsedMs:
      record.turn_elapsed_ms === undefined ? held.turnElapsedMs : record.turn_elapsed_ms,
    submissionError: null,
    submissionFailure: null,
    submissionFailedAt: null,
    optimisticQueued: waits && held.optimisticQueued,
    latestPromotionOutcome: outcome,
    ...queueChange(held, waits, outcome),
  });
}

/** Cursors first: while an answer grows, they spare the look through all of it. */
const keepSnapshot = (held: ActorSnapshot | null, next: ActorSnapshot | null) =>
  held && next && compareSnapshotCursors(held, next) === 0 ? keepSame(held, next) : next;

/**
 * Writes what the service says of one command into the state. A forced record comes from a checkpoint that
 * replaces what is held; any other one may be late, repeated, or in conflict with it.
 */
export function mergeActorCommandRecord(
  state: StateInMerge,
  record: ActorCommandRecord,
  forced = false,
): StateInMerge {
  const id = record.command.command_id;
  const held = state.commandsById.get(id);
  if (held && !forced) {
    const judgement = judge(held, record);
    if (judgement === 'ignore') return state;
    if (judgement !== 'merge') return withChanges(state, { degraded: judgement.conflict });
  }
  const entry = merged(held ?? newEntry(record.command, state.nextLocalOrdinal), record, forced);
  if (entry === held) return state;
  state.commandsById.set(id, entry);
  return { ...state, nextLocalOrdinal: state.nextLocalOrdinal + (held ? 0 : 1) };
}

/** Merges many command records into a copy; answers the given state when they say nothing new. */
export function mergeRecords(
  state: ConversationActorState,
  records: readonly ActorCommandRecord[],
  forced = false,
): ConversationActorState {
  const copy: StateInMerge = { ...state, commandsById: new Map(state.commandsById) };
  const next = records.reduce(
    (before, record) => mergeActorCommandRecord(before, record, forced),
    copy,
  );
  return next === copy ? state : next;
}
