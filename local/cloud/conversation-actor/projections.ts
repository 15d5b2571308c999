import { stringifyWithCache } from '../json-cache';
import { type ActorState, getActorControl } from './actor';
import type { ActorStore } from './actor-store';
import type { ActorProjection, CommandRecord } from './records';
import type { StoredCommand } from './transcript';

/**
 * The maximum size of a change that is sent to subscribers. After a larger one, they get only its revision and command
 * IDs, and fetch the rest.
 */
const MAX_FRAME_SIZE = 256 * 1024;

/** A position after the end of the transcript. */
export const TRANSCRIPT_END = Number.MAX_SAFE_INTEGER;

/**
 * Returns the JSON text of an `ActorProjection`. The commands are inserted as they are stored, without parsing them.
 */
function serializeProjection(
  state: ActorState,
  kind: ActorProjection['kind'],
  commands: StoredCommand[],
  hasMore: boolean,
): string {
  const frame: Omit<ActorProjection, 'commands'> = {
    protocol_version: 1,
    conversation_id: state.conversationId,
    kind,
    has_more: hasMore,
    control: getActorControl(state),
  };
  const texts = commands.map(
    ({ record, snapshot }) => `${record.slice(0, -1)},"snapshot":${snapshot ?? 'null'}}`,
  );
  return `${JSON.stringify(frame).slice(0, -1)},"commands":[${texts.join(',')}]}`;
}

/**
 * Returns a page of the transcript: the last turns before a position, oldest first. The newest page also contains all
 * commands since its first turn that never ran. This tells clients that have missed messages which commands were
 * canceled.
 */
export function checkpoint(
  store: ActorStore,
  state: ActorState,
  limit: number,
  before: number,
): string {
  const { conversationId } = state;
  const turns = store.turnsBefore(conversationId, before, limit);
  const hasMore = store.hasBefore(conversationId, turns[0]?.execution_sequence ?? 0);
  if (before !== TRANSCRIPT_END) return serializeProjection(state, 'checkpoint', turns, hasMore);
  const since = hasMore ? (turns[0]?.actor_sequence ?? 0) : 0;
  const others = store.neverRunSince(conversationId, since);
  return serializeProjection(state, 'checkpoint', [...turns, ...others], hasMore);
}

export function serializeSelectedCommands(
  store: ActorStore,
  state: ActorState,
  commandIds: string[],
): string {
  const commands = [...new Set(commandIds)]
    .map((commandId) => store.command(state.conversationId, commandId))
    .filter((command) => command !== null);
  return serializeProjection(state, 'scoped_checkpoint', commands, false);
}

/** Returns the turns around a message, or null if the conversation doesn't contain it. */
export function serializeTurnsAroundMessage(
  store: ActorStore,
  state: ActorState,
  messageId: string,
  counts: { before: number; after: number },
): string | null {
  const target = store.byMessage(state.conversationId, messageId);
  if (!target) return null;
  const execution = target.execution_sequence ?? 0;
  // Each turn has two messages: the prompt and the answer.
  const turnsBefore = Math.ceil(counts.before / 2);
  const turnsAfter = Math.ceil(counts.after / 2);
  const older = store.turnsBefore(state.conversationId, execution, turnsBefore);
  const newer = store.after(state.conversationId, execution, turnsAfter + 1);
  const firstExecution = older[0]?.execution_sequence ?? execution;
  const hasBefore = store.hasBefore(state.conversationId, firstExecution);
  const slice = [...older, target, ...newer.slice(0, turnsAfter)];
  const more = { has_more_before: hasBefore, has_more_after: newer.length > turnsAfter };
  const text = serializeProjection(state, 'checkpoint', slice, hasBefore);
  return `${JSON.stringify(more).slice(0, -1)},"projection":${text}}`;
}

/** Creates the message that tells subscribers what has changed in a conversation since a revision. */
export function createConversationUpdateMessage(
  previousRevision: number,
  state: ActorState,
  commands: CommandRecord[],
): Record<string, unknown> {
  const { conversationId: conversation_id, revision } = state;
  const snapshots = commands.map(({ snapshot }) => snapshot);
  if (stringifyWithCache(snapshots).length > MAX_FRAME_SIZE) {
    return {
      type: 'conversation.actor_projection_invalidated',
      conversation_id,
      revision,
      prev_revision: previousRevision,
      command_ids: commands.map((command) => command.command.command_id),
    };
  }
  const projection: ActorProjection = {
    protocol_version: 1,
    conversation_id,
    kind: 'frame',
    prev_revision: previousRevision,
    has_more: false,
    commands,
    control: getActorControl(state),
  };
  return { type: 'conversation.actor_projection', conversation_id, projection };
}
