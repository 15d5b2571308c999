export { createCancelCommand } from './cancel-command';
export type {
  ConversationActivity,
  ConversationActors,
  ConversationHost,
  ConversationRecordAccess,
  RuntimeSession,
} from './contract';
export { createConversationActors } from './conversation-actors';
export { type CommandState, getIdOfFirstAnswerToPrompt } from './records';
