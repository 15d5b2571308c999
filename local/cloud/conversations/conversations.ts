import type { CloudServiceModule } from '../service-module';
import { registerChatCheckoutTracking } from './chat-checkout-recording';
import { type ConversationServices, createConversationEditor } from './conversation-changes';
import { registerConversationRoutes } from './conversation-routes';
import { createConversationLookup } from './requested-conversation';

export function createConversationModule(services: ConversationServices) {
  const requested = createConversationLookup(services.context, services.conversations);
  const changes = createConversationEditor(services);
  const area: CloudServiceModule = {
    name: 'conversations',
    routes(app) {
      registerConversationRoutes(app, services, requested, changes);
      registerChatCheckoutTracking(app, services, requested, changes);
    },
  };
  const { deleteConversations, handOverChats: handOver, nameAfterPrompt, bringBack } = changes;
  return { area, deleteConversations, handOver, nameAfterPrompt, bringBack };
}

export type ConversationModule = ReturnType<typeof createConversationModule>;
