import type { CloudArea } from '../area';
import { type ConversationServices, createConversationChanges } from './conversation-changes';
import { conversationRoutes } from './conversation-routes';
import { createRequestedConversation } from './requested-conversation';
import { noteWorkingPlaces } from './working-place';

export function createConversations(services: ConversationServices) {
  const requested = createRequestedConversation(services.context, services.conversations);
  const changes = createConversationChanges(services);
  const area: CloudArea = {
    name: 'conversations',
    routes(app) {
      conversationRoutes(app, services, requested, changes);
      noteWorkingPlaces(app, services, requested, changes);
    },
  };
  const { deleteConversations, handOver, nameAfterPrompt, bringBack } = changes;
  return { area, deleteConversations, handOver, nameAfterPrompt, bringBack };
}

export type Conversations = ReturnType<typeof createConversations>;
