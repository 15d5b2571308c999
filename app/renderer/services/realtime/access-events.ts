/*
 * Narrows untyped realtime messages to one of two access-change events, checking each declared
 * field so that callers can read them without casts. A message that fails a check yields false
 * instead of an exception.
 */
import { AccessChangeAction, isWireRecord, RealtimeEventType } from './realtime-event-type';

interface ConversationAccessChangedEvent {
  type: typeof RealtimeEventType.CONVERSATION_ACCESS_CHANGED;
  conversation_id: string;
  action: string;
  access_role: string;
}

interface ProjectAccessChangedEvent {
  type: typeof RealtimeEventType.PROJECT_ACCESS_CHANGED;
  project_id: string;
  action: AccessChangeAction;
}

const isText = (value: unknown): value is string => typeof value === 'string';

/**
 * Accepts any string as `action`, whereas the project guard below accepts only the values of
 * `AccessChangeAction`.
 */
export const isConversationAccessChangedEvent = (
  value: unknown,
): value is ConversationAccessChangedEvent =>
  isWireRecord(value) &&
  value.type === RealtimeEventType.CONVERSATION_ACCESS_CHANGED &&
  isText(value.conversation_id) &&
  isText(value.action) &&
  isText(value.access_role);

export const isProjectAccessChangedEvent = (value: unknown): value is ProjectAccessChangedEvent =>
  isWireRecord(value) &&
  value.type === RealtimeEventType.PROJECT_ACCESS_CHANGED &&
  isText(value.project_id) &&
  (Object.values(AccessChangeAction) as unknown[]).includes(value.action);
