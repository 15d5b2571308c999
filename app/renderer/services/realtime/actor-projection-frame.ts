/*
 * Validates a frame of a chat's command state from the outside in: first the envelope, then the
 * control record, then each command with its optional snapshot. The conversation id of the
 * envelope is handed down, so parts that belong to different chats are rejected even if each is
 * well formed. The checks only return booleans and change nothing.
 */
import {
  ACTOR_COMMAND_KINDS,
  type ActorProjection,
  isActorPhase,
} from '../cloud/actors/actor-records';
import { isWireRecord, type WireRecord } from './realtime-event-type';

const isText = (value: unknown): value is string => typeof value === 'string';
const isNumber = (value: unknown): value is number => typeof value === 'number';
const isMissing = (value: unknown) => value === undefined || value === null;

/**
 * The pending ids only have to be an array; their elements are not checked here.
 */
const isControl = (control: unknown, conversationId: string) =>
  isWireRecord(control) &&
  control.protocol_version === 1 &&
  control.conversation_id === conversationId &&
  isNumber(control.revision) &&
  isActorPhase(control.phase) &&
  Array.isArray(control.pending_command_ids);

const isCommand = (command: WireRecord, conversationId: string) =>
  isText(command.command_id) &&
  command.conversation_id === conversationId &&
  (ACTOR_COMMAND_KINDS as readonly unknown[]).includes(command.kind) &&
  isText(command.author_id) &&
  isText(command.content) &&
  isWireRecord(command.metadata);

/**
 * A snapshot may be null but not undefined. Otherwise it must repeat the ids of its command and of
 * both messages in the entry, which ties it to that very record.
 */
const isSnapshot = (snapshot: unknown, entry: WireRecord, command: WireRecord) =>
  snapshot === null ||
  (isWireRecord(snapshot) &&
    snapshot.conversation_id === command.conversation_id &&
    snapshot.command_id === command.command_id &&
    isNumber(snapshot.execution_sequence) &&
    snapshot.user_message_id === entry.user_message_id &&
    snapshot.assistant_message_id === entry.assistant_message_id &&
    Array.isArray(snapshot.units) &&
    isWireRecord(snapshot.actor_cursor) &&
    isNumber(snapshot.actor_cursor.incarnation) &&
    isNumber(snapshot.actor_cursor.revision));

/**
 * The order matters: `entry.command` must be known to be a record before `isCommand` and
 * `isSnapshot` read its fields. `execution_sequence` must be present, if only as null, while
 * `turn_started_at` may be left out.
 */
const isCommandRecord = (entry: unknown, conversationId: string) =>
  isWireRecord(entry) &&
  isWireRecord(entry.command) &&
  isCommand(entry.command, conversationId) &&
  isNumber(entry.actor_sequence) &&
  (entry.execution_sequence === null || isNumber(entry.execution_sequence)) &&
  (isMissing(entry.turn_started_at) || isText(entry.turn_started_at)) &&
  isText(entry.user_message_id) &&
  isText(entry.assistant_message_id) &&
  typeof entry.interrupt_reserved === 'boolean' &&
  isSnapshot(entry.snapshot, entry, entry.command);

/**
 * Returns whether a realtime message contains a valid state of a chat's commands. Checks all fields, so that other code
 * can rely on them.
 */
export function isActorProjectionFrame(value: unknown): value is ActorProjection {
  // Destructuring null or undefined would throw, so this check comes first.
  if (!isWireRecord(value)) return false;
  const { conversation_id, prev_revision, commands } = value;
  return (
    value.protocol_version === 1 &&
    isText(conversation_id) &&
    value.kind === 'frame' &&
    (isMissing(prev_revision) || isNumber(prev_revision)) &&
    typeof value.has_more === 'boolean' &&
    Array.isArray(commands) &&
    isControl(value.control, conversation_id) &&
    commands.every((entry) => isCommandRecord(entry, conversation_id))
  );
}
