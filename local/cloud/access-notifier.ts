import type { ConversationRow } from './conversations/conversation-store';
import type { CloudContext } from './service-module';

/**
 * Notifies users when they gain or lose access to a project or chat. After a loss, it also ends their subscriptions to
 * channels that they may no longer receive.
 */
export function createAccessChangeNotifier(
  context: Pick<CloudContext, 'publish'>,
  recheckSubscriptions: (userId: string) => void,
) {
  const notify = (userId: string, message: Record<string, unknown>) => {
    context.publish(`chat:user:${userId}`, message);
    if (message.action === 'revoked') recheckSubscriptions(userId);
  };
  return {
    project(userId: string, projectId: string, action: 'granted' | 'revoked'): void {
      notify(userId, { type: 'project.access_changed', project_id: projectId, action });
    },
    conversation(
      userId: string,
      { id, host_id, project_id }: Pick<ConversationRow, 'id' | 'host_id' | 'project_id'>,
      action: 'granted' | 'revoked',
    ): void {
      notify(userId, {
        type: 'conversation.access_changed',
        conversation_id: id,
        action,
        access_role: userId === host_id ? 'host' : 'collaborator',
        // The window needs this ID, because it doesn't know the project of a chat that it hasn't opened yet.
        project_id,
      });
    },
  };
}

export type AccessChangeNotifier = ReturnType<typeof createAccessChangeNotifier>;
