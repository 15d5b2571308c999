import { isActorPhase } from '../cloud/actors/actor-records';
import { isConversationAccessChangedEvent, isProjectAccessChangedEvent } from './access-events';
import { type AccessChangeAction, isWireRecord, RealtimeEventType } from './realtime-event-type';
import type { EmittedEvent } from './simple-event-emitter';

/** The events of a user's own channel, with their arguments. */
export interface UserChannelEvents {
  tasksChanged: [
    change: {
      projectId: string;
      taskId: string;
      taskVersion: number;
      status: string | null;
      activityType: string;
    },
  ];
  /** Reports a new comment on a pull request that is stored in Vostrel Git. */
  pullRequestCommented: [change: { projectId: string; number: number }];
  projectAccessChanged: [change: { projectId: string; action: AccessChangeAction }];
  conversationUpdated: [
    /** `isArchived` is null if the event doesn't contain the chat's status. */
    change: { conversationId: string; title: string | null; isArchived: boolean | null },
  ];
  conversationActivityChanged: [
    change: { conversationId: string; running: boolean; actorRevision: number },
  ];
  conversationAccessChanged: [
    change: {
      conversationId: string;
      projectId: string | null;
      action: string;
      accessRole: string;
    },
  ];
  /** Events were lost, so all data has to be loaded again. */
  reconcileRequired: [];
}

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);

/**
 * Converts a message from the user's realtime channel to an event. Returns null if the message has an unknown type or
 * lacks a field.
 */
export function parseUserChannelEvent(data: unknown): EmittedEvent<UserChannelEvents> | null {
  if (!isWireRecord(data)) return null;
  const { type, project_id, task_id, task_version, activity_type, conversation_id } = data;

  if (type === RealtimeEventType.TASKS_CHANGED) {
    const isComplete =
      typeof project_id === 'string' &&
      typeof task_id === 'string' &&
      typeof task_version === 'number' &&
      typeof activity_type === 'string';
    if (!isComplete) return null;
    const change = {
      projectId: project_id,
      taskId: task_id,
      taskVersion: task_version,
      status: textOrNull(data.status),
      activityType: activity_type,
    };
    return ['tasksChanged', change];
  }
  if (type === RealtimeEventType.PULL_REQUEST_COMMENTED) {
    const { number } = data;
    if (typeof project_id !== 'string' || typeof number !== 'number') return null;
    return ['pullRequestCommented', { projectId: project_id, number }];
  }
  if (isProjectAccessChangedEvent(data)) {
    return ['projectAccessChanged', { projectId: data.project_id, action: data.action }];
  }
  if (typeof conversation_id !== 'string') return null;
  if (type === RealtimeEventType.CONVERSATION_UPDATED) {
    const change = {
      conversationId: conversation_id,
      title: textOrNull(data.title),
      isArchived: typeof data.status === 'string' ? data.status === 'archived' : null,
    };
    return ['conversationUpdated', change];
  }
  if (type === RealtimeEventType.CONVERSATION_ACTIVITY_CHANGED) {
    const { running, phase, actor_revision } = data;
    if (
      typeof running !== 'boolean' ||
      typeof actor_revision !== 'number' ||
      !isActorPhase(phase)
    ) {
      return null;
    }
    const change = { conversationId: conversation_id, running, actorRevision: actor_revision };
    return ['conversationActivityChanged', change];
  }
  if (isConversationAccessChangedEvent(data)) {
    const { action, access_role } = data;
    return [
      'conversationAccessChanged',
      {
        conversationId: conversation_id,
        projectId: textOrNull(project_id),
        action,
        accessRole: access_role,
      },
    ];
  }
  return null;
}
