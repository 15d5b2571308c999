import { isRecord } from '../../../../base/common/is-record';

/** The values of `type` in events from the realtime channels and from the agent runtime. */
export const RealtimeEventType = {
  ANSWER_DELTA: 'answer.delta',
  ANSWER_REPLACE: 'answer.replace',
  CONVERSATION_UPDATED: 'conversation.updated',
  CONVERSATION_ACTIVITY_CHANGED: 'conversation.activity_changed',
  CONVERSATION_ACCESS_CHANGED: 'conversation.access_changed',
  PROJECT_ACCESS_CHANGED: 'project.access_changed',
  TASKS_CHANGED: 'tasks_changed',
  PULL_REQUEST_COMMENTED: 'pull_request.commented',
  WORKFLOW_EVENT: 'workflow_event',
  TIMELINE_BLOCK: 'timeline.block',
  CONTEXT_USAGE: 'context.usage',
  ACTOR_PROJECTION: 'conversation.actor_projection',
  ACTOR_PROJECTION_REVISION: 'conversation.actor_projection_revision',
  ACTOR_PROJECTION_INVALIDATED: 'conversation.actor_projection_invalidated',
} as const;

export const AccessChangeAction = { GRANTED: 'granted', REVOKED: 'revoked' } as const;
export type AccessChangeAction = (typeof AccessChangeAction)[keyof typeof AccessChangeAction];

/** An event as it was received, with unchecked fields. */
export type WireRecord = Readonly<Record<string, unknown>>;

export const isWireRecord: (value: unknown) => value is WireRecord = isRecord;
