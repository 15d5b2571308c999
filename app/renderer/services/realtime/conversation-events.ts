/*
 * Turns loosely typed wire records into the typed events that a chat's transport emits. The
 * transport first asks `reportsCommandChange` which of the two parsers a record belongs to, then
 * emits the parser's result, or drops the record if the result is null. Fields typed as
 * `Unchecked` are copied as they are, while the parser for command changes validates what it
 * passes on. Snake-case wire names become camel-case here, so listeners don't depend on the wire
 * format.
 */
import type { ActorProjection } from '../cloud/actors/actor-records';
import { RealtimeEventType, type WireRecord } from './realtime-event-type';
import type { EmittedEvent } from './simple-event-emitter';

/**
 * The transport raises the first two reasons itself when its channel is confirmed again. The last
 * two come from wire events, through `SIGNAL_REASONS`.
 */
export type ProjectionSignalReason =
  'subscription_replaced' | 'stream_recovered' | 'publication_too_large' | 'revision_observed';

/** Tells the window that it may have missed changes to a chat's commands. The window then loads their state again. */
export interface CommandChangeEvent {
  conversationId: string;
  reason: ProjectionSignalReason;
  /**
   * Missing if the transport raised the signal itself after a new confirmation, because no wire
   * event with a number exists then. Listeners have to handle both cases.
   */
  revision?: number;
  prevRevision?: number;
  commandIds?: string[];
}

/** The type of event fields that haven't been validated. Each listener has to validate them itself. */
type Unchecked = unknown;

interface MessageEvents {
  /**
   * The ID is a plain string here because the caller passes in the chat that it follows. In
   * `conversationUpdated` it is copied from the record and stays unchecked.
   */
  answerDelta: [event: { conversationId: string; messageId: Unchecked; content: Unchecked }];
  answerReplace: [event: { conversationId: string; messageId: Unchecked; content: Unchecked }];
  conversationUpdated: [event: { conversationId: Unchecked; title: Unchecked }];
  workflowEvent: [
    event: {
      messageId: Unchecked;
      artifactType: Unchecked;
      eventName: Unchecked;
      data: Unchecked;
      agentId: Unchecked;
    },
  ];
  timelineBlock: [
    event: {
      messageId: Unchecked;
      op: Unchecked;
      blockId: Unchecked;
      block: Unchecked;
      group: Unchecked;
      toolCall: Unchecked;
    },
  ];
  contextUsage: [
    event: {
      conversationId: Unchecked;
      estimate: Unchecked;
      compacted: Unchecked;
      turnRevision: Unchecked;
    },
  ];
}

export interface ConversationEvents extends MessageEvents {
  connect: [];
  disconnect: [];
  reconnecting: [state: { attempt: number }];
  reconnectFailed: [];
  actorProjectionSignal: [signal: CommandChangeEvent];
  actorProjection: [event: { conversationId: string; projection: ActorProjection }];
  error: [error: Error];
}

/** Converts a message about a running turn to an event for listeners. Returns null if its type is unknown. */
export function parseMessageEvent(
  conversationId: string,
  event: WireRecord,
): EmittedEvent<MessageEvents> | null {
  const { message_id: messageId, content } = event;
  switch (event.type) {
    case RealtimeEventType.ANSWER_DELTA:
      return ['answerDelta', { conversationId, messageId, content }];
    case RealtimeEventType.ANSWER_REPLACE:
      return ['answerReplace', { conversationId, messageId, content }];
    case RealtimeEventType.CONVERSATION_UPDATED:
      return ['conversationUpdated', { conversationId: event.conversation_id, title: event.title }];
    case RealtimeEventType.WORKFLOW_EVENT:
      return [
        'workflowEvent',
        {
          messageId,
          artifactType: event.artifact_type,
          eventName: event.event_name,
          data: event.data,
          agentId: event.agent_id ?? null,
        },
      ];
    case RealtimeEventType.TIMELINE_BLOCK:
      return [
        'timelineBlock',
        {
          messageId,
          op: event.op,
          blockId: event.block_id,
          block: event.block,
          group: event.group,
          toolCall: event.tool_call,
        },
      ];
    case RealtimeEventType.CONTEXT_USAGE:
      return [
        'contextUsage',
        {
          conversationId: event.conversation_id,
          estimate: event.estimate,
          compacted: event.compacted,
          turnRevision: event.turn_revision ?? null,
        },
      ];
    default:
      return null;
  }
}

const SIGNAL_REASONS: Readonly<Record<string, ProjectionSignalReason>> = {
  [RealtimeEventType.ACTOR_PROJECTION_INVALIDATED]: 'publication_too_large',
  [RealtimeEventType.ACTOR_PROJECTION_REVISION]: 'revision_observed',
};

/**
 * Looks at own keys only. With a plain lookup, a type such as 'toString' would find an inherited
 * function and count as a command change.
 */
export const reportsCommandChange = ({ type }: WireRecord) =>
  typeof type === 'string' && Object.hasOwn(SIGNAL_REASONS, type);

/**
 * Reads an event that reports a change of a chat's commands. Returns null for other events, and for events without a
 * revision.
 */
export function parseCommandChangeEvent(
  conversationId: string,
  event: WireRecord,
): CommandChangeEvent | null {
  const reason = SIGNAL_REASONS[String(event.type)];
  const { revision, prev_revision, command_ids } = event;
  // Tests the type and not the truth of `revision`, so revision 0 is accepted.
  if (!reason || typeof revision !== 'number') return null;
  // The list is used whole or not at all: ['a', 3] is left out because of the 3, and so is an
  // empty list. The signal is still returned, just without `commandIds`.
  const hasCommandIds =
    Array.isArray(command_ids) &&
    command_ids.length > 0 &&
    command_ids.every((id) => typeof id === 'string');
  return {
    conversationId,
    reason,
    revision,
    ...(typeof prev_revision === 'number' && { prevRevision: prev_revision }),
    ...(hasCommandIds && { commandIds: command_ids }),
  };
}
