const DRAFT = /^draft:([^:]*):/;
const NO_PROJECT = 'no-project';

const projectScope = (projectId: string | null) => projectId ?? NO_PROJECT;

const NEW_CHAT = ':new-conversation';

/**
 * Names what is kept of a chat, whose project may become known only later; a project's new chats have
 * one place together.
 */
export const composerDraftScopeKey = (projectId: string | null, conversationId: string | null) =>
  conversationId ? `chat:${conversationId}` : projectScope(projectId) + NEW_CHAT;

/** Of a new chat whose first prompt is on its way. */
export const apartScopeKey = (scopeKey: string, commandId: string) => `${commandId} ${scopeKey}`;

/** The one of all new chats, for what was kept apart. */
export const sharedScopeKey = (key: string) => key.replace(/^.* /, '');

/** Earlier versions named a chat's project, too. */
export const currentDraftScopeKey = (key: string) =>
  key.endsWith(NEW_CHAT) ? key : key.replace(/^.*:/, 'chat:');

export const conversationSessionKey = (conversationId: string) => `conversation:${conversationId}`;

const freshSuffix = () => `${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;

export const newDraftSessionKey = (projectId: string | null, suffix = freshSuffix()) =>
  `draft:${projectScope(projectId)}:${suffix}`;

/** Null for a draft without a project, undefined for what is no draft. */
export function draftSessionProjectId(key: string): string | null | undefined {
  const projectId = DRAFT.exec(key)?.[1];
  return projectId === NO_PROJECT ? null : projectId;
}

export const isDraftSessionKey = (key: string) => draftSessionProjectId(key) !== undefined;

export function chooseChatSessionKey(
  routeConversationId: string | null,
  activeConversationId: string | null,
  currentKey: string,
  freshDraftKey: string,
): string {
  // A new conversation that has just received its id goes on in the session of its draft.
  if (isDraftSessionKey(currentKey) && routeConversationId === activeConversationId) {
    return currentKey;
  }
  return routeConversationId ? conversationSessionKey(routeConversationId) : freshDraftKey;
}
