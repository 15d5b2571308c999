import type { CloudContext } from './service-module';
import type { ConversationRow } from './conversations/conversation-store';

/** Tells people at once what they may see now, and ends what they may not hear any more. */
export function createAccessNotifier(
  context: Pick<CloudContext, 'publish'>,
  recheckSubscriptions: (userId: string) => void,
) {
  const changed = (userId: string, message: Record<string, unknown>) => {
    context.publish(`chat:user:${userId}`, message);
    if (message.action === 'revoked') recheckSubscriptions(userId);
  };
  return {
    /** Also for an invitation: the window then looks again at what it is offered. */
    project(userId: string, projectId: string, action: 'granted' | 'revoked'): void {
      changed(userId, { type: 'project.access_changed', project_id: projectId, action });
    },
    conversation(
      userId: string,
      { id, host_id, project_id }: Pick<ConversationRow, 'id' | 'host_id' | 'project_id'>,
      action: 'granted' | 'revoked',
    ): void {
      changed(userId, {
        type: 'conversation.access_changed',
        conversation_id: id,
        action,
        access_role: userId === host_id ? 'host' : 'collaborator',
        // Whoever has not opened the chat since the start knows nothing else of it.
        project_id,
      });
    },
  };
}

export type AccessNotifier = ReturnType<typeof createAccessNotifier>;
