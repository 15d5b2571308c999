export { createCancelCommand } from './cancel-command';
export type {
  ConversationActivity,
  ConversationActors,
  ConversationDirectory,
  ConversationHost,
  RuntimeSession,
} from './contract';
export { createConversationActorSystem } from './conversation-actors';
export { type CommandState, getIdOfFirstAnswerToPrompt } from './records';
