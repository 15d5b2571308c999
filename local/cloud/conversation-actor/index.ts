export type {
  ConversationActivity,
  ConversationActors,
  ConversationDirectory,
  ConversationHost,
  RuntimeSession,
  TranscriptMatch,
} from './contract';
export { createConversationActors } from './conversation-actors';
