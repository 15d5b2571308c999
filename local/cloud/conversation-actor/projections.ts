import { stringifyWithCache } from '../json-cache';
import { type ActorState, getCommandQueueStatus } from './actor';
import type { ActorStore } from './actor-store';
import type { ActorProjection, CommandRecord } from './records';
import type { StoredCommand } from './transcript';

/**
 * The maximum size of a change that is sent to subscribers. If a change is larger, they get only its revision and
 * command IDs, and fetch the commands themselves.
 */
const MAX_FRAME_SIZE = 256 * 1024;

/** A position after the end of the transcript. */
export const TRANSCRIPT_END = Number.MAX_SAFE_INTEGER;

/** Adds a property to the JSON text of an object that isn't empty. The value is JSON, too, and isn't parsed. */
function addJsonProperty(objectJson: string, name: string, valueJson: string): string {
  const withoutClosingBrace = objectJson.slice(0, -1);
  return `${withoutClosingBrace},"${name}":${valueJson}}`;
}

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
    control: getCommandQueueStatus(state),
  };
  const commandTexts = commands.map(({ record, snapshot }) =>
    addJsonProperty(record, 'snapshot', snapshot ?? 'null'),
  );
  return addJsonProperty(JSON.stringify(frame), 'commands', `[${commandTexts.join(',')}]`);
}

/**
 * Returns a page of the transcript: the last turns before a position, oldest first. The newest page also contains
 * commands that never ran, such as canceled prompts. Otherwise, a client that was disconnected during a cancellation
 * wouldn't know of it.
 */
export function checkpoint(
  store: ActorStore,
  state: ActorState,
  limit: number,
  endPosition: number,
): string {
  const { conversationId } = state;
  const turns = store.turnsBefore(conversationId, endPosition, limit);
  const firstTurn = turns[0];
  const hasMore = store.hasBefore(conversationId, firstTurn?.execution_sequence ?? 0);
  const isNewestPage = endPosition === TRANSCRIPT_END;
  if (!isNewestPage) return serializeProjection(state, 'checkpoint', turns, hasMore);

  const firstSequence = hasMore && firstTurn ? firstTurn.actor_sequence : 0;
  const commandsThatNeverRan = store.neverRunSince(conversationId, firstSequence);
  const commands = [...turns, ...commandsThatNeverRan];
  return serializeProjection(state, 'checkpoint', commands, hasMore);
}

export function serializeConversationCommandsById(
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
  const { conversationId } = state;
  const target = store.byMessage(conversationId, messageId);
  if (!target) return null;
  const targetPosition = target.execution_sequence ?? 0;
  // `counts` are numbers of messages. Each turn has two: the prompt and the answer.
  const olderCount = Math.ceil(counts.before / 2);
  const newerCount = Math.ceil(counts.after / 2);

  const older = store.turnsBefore(conversationId, targetPosition, olderCount);
  const firstPosition = older[0]?.execution_sequence ?? targetPosition;
  const hasMoreBefore = store.hasBefore(conversationId, firstPosition);
  // Reads one more turn than requested, to find out whether there are more.
  const newer = store.after(conversationId, targetPosition, newerCount + 1);
  const hasMoreAfter = newer.length > newerCount;

  const turns = [...older, target, ...newer.slice(0, newerCount)];
  const projection = serializeProjection(state, 'checkpoint', turns, hasMoreBefore);
  const window = { has_more_before: hasMoreBefore, has_more_after: hasMoreAfter };
  return addJsonProperty(JSON.stringify(window), 'projection', projection);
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
    control: getCommandQueueStatus(state),
  };
  return { type: 'conversation.actor_projection', conversation_id, projection };
}
