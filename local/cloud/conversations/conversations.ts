/*
 * Wires up the conversation feature: one lookup and one editor are created from the given services
 * and shared by the route registration and the chat checkout middleware. Creating the module
 * registers nothing; that happens when `routes` is called with an app. Four of the editor's
 * functions are also returned, for callers outside the routes.
 */
import type { CloudServiceModule } from '../service-module';
import { addMiddlewareThatRecordsChatCheckouts } from './chat-checkout-recording';
import { type ConversationServices, createConversationEditor } from './conversation-changes';
import { registerConversationRoutes } from './conversation-routes';
import { createConversationLookup } from './requested-conversation';

export function createConversationModule(services: ConversationServices) {
  const requested = createConversationLookup(services.context, services.conversations);
  const changes = createConversationEditor(services);
  const module: CloudServiceModule = {
    name: 'conversations',
    routes(app) {
      registerConversationRoutes(app, services, requested, changes);
      addMiddlewareThatRecordsChatCheckouts(app, services, requested, changes);
    },
  };
  const {
    deleteConversations,
    handOverChats: handOver,
    nameAfterPrompt,
    restoreFromArchive,
  } = changes;
  return { module, deleteConversations, handOver, nameAfterPrompt, restoreFromArchive };
}

export type ConversationModule = ReturnType<typeof createConversationModule>;
