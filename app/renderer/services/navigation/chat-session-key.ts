const DRAFT = /^draft:([^:]*):/;
const NO_PROJECT = 'no-project';

const projectScope = (projectId: string | null) => projectId ?? NO_PROJECT;

const NEW_CHAT = ':new-conversation';

/**
 * Returns the key under which a chat's draft is stored. All new chats of a project share a key. For an existing chat,
 * the key doesn't contain the project, because that may not be loaded yet.
 */
export const composerDraftScopeKey = (projectId: string | null, conversationId: string | null) =>
  conversationId ? `chat:${conversationId}` : projectScope(projectId) + NEW_CHAT;

export const addCommandIdToDraftKey = (draftKey: string, commandId: string) =>
  `${commandId} ${draftKey}`;

export const removeCommandIdFromDraftKey = (draftKey: string) => draftKey.replace(/^.* /, '');

/**
 * Removes the project's ID from the draft key of an existing chat. Only earlier versions of the application added this
 * ID.
 */
export const removeProjectIdFromDraftKey = (key: string) =>
  key.endsWith(NEW_CHAT) ? key : key.replace(/^.*:/, 'chat:');

export const conversationSessionKey = (conversationId: string) => `conversation:${conversationId}`;

const freshSuffix = () => `${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;

export const newDraftSessionKey = (projectId: string | null, suffix = freshSuffix()) =>
  `draft:${projectScope(projectId)}:${suffix}`;

/**
 * Returns the project's ID from a chat's session key. Returns null for a new chat without a project, and undefined for
 * an existing chat.
 */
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
  // A new chat keeps its draft key when it gets an ID, because React would mount the page again if the key changed.
  if (isDraftSessionKey(currentKey) && routeConversationId === activeConversationId) {
    return currentKey;
  }
  return routeConversationId ? conversationSessionKey(routeConversationId) : freshDraftKey;
}
