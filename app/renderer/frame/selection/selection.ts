import type { Project } from '../../services/cloud/projects/project';
import type { AppRoute } from '../../services/navigation/app-route';
import {
  chooseChatSessionKey,
  conversationSessionKey,
  isDraftSessionKey,
  newDraftSessionKey,
} from '../../services/navigation/chat-session-key';

/** The page, chat and project that are open. Only the functions in this file change them, always together. */
export interface SelectedChatAndProject {
  page: AppRoute['page'];
  inviteToken: string | null;
  conversationId: string | null;
  /** Identifies the chat page. A new key creates a new page. */
  sessionKey: string;
  /** The project in which new chats are created. */
  project: Project | null;
}

export interface SelectionWithRoute {
  selection: SelectedChatAndProject;
  route?: string;
  /**
   * Whether the previous address is no longer valid. If so, it is removed from the history, so that the user can't go
   * back to it.
   */
  isPlaceGone?: boolean;
}

export const getChatRoute = (conversationId: string) => `/chat/${conversationId}`;

const HOME = { page: 'home', inviteToken: null } as const;

const withoutConversation = (selection: SelectedChatAndProject): SelectedChatAndProject => ({
  ...selection,
  conversationId: null,
  sessionKey: newDraftSessionKey(selection.project?.id ?? null),
});

export function createSelectionForRoute({
  page,
  conversationId,
  inviteToken,
}: AppRoute): SelectedChatAndProject {
  return {
    page,
    inviteToken: inviteToken ?? null,
    conversationId,
    sessionKey: conversationId ? conversationSessionKey(conversationId) : newDraftSessionKey(null),
    project: null,
  };
}

export function getSelectionAfterReturningToProject(
  selection: SelectedChatAndProject,
  project: Project,
): SelectedChatAndProject {
  const selectionWithProject = { ...selection, project };
  const isOtherDraft = !selection.conversationId && selection.project?.id !== project.id;
  return isOtherDraft ? withoutConversation(selectionWithProject) : selectionWithProject;
}

/** Returns the page and chat to show for a new address. Opening the settings doesn't close the current chat. */
export function getSelectionForRoute(
  selection: SelectedChatAndProject,
  route: AppRoute,
): SelectedChatAndProject {
  const { page, conversationId, inviteToken = null } = route;
  const newSelection = { ...selection, page, inviteToken };
  if (page === 'settings') return newSelection;
  const freshKey = newDraftSessionKey(selection.project?.id ?? null);
  const sessionKey = chooseChatSessionKey(
    conversationId,
    selection.conversationId,
    selection.sessionKey,
    freshKey,
  );
  return { ...newSelection, conversationId, sessionKey };
}

export const getSelectionForPage = (
  selection: SelectedChatAndProject,
  page: Exclude<SelectedChatAndProject['page'], 'home'>,
): SelectionWithRoute => ({
  selection: { ...selection, page, inviteToken: null },
  route: `/${page}`,
});

/**
 * Returns the selected chat and project, and the route, after the user has returned to the open chat from another page,
 * such as the settings.
 */
export const getSelectionAfterReturnToChat = (
  currentSelection: SelectedChatAndProject,
): SelectionWithRoute => ({
  selection: { ...currentSelection, ...HOME },
  route: currentSelection.conversationId ? getChatRoute(currentSelection.conversationId) : '/',
});

/**
 * Returns the selection after the user has gone back or forward. If the user returns to a new chat whose conversation
 * has been created in the meantime, selects that conversation.
 */
export function getSelectionAfterBackOrForward(
  selection: SelectedChatAndProject,
  newRoute: AppRoute,
): SelectionWithRoute {
  const { page, conversationId, sessionKey } = selection;
  const wasOnOtherPage = page !== 'home' && newRoute.page === 'home';
  const hasBecomeConversation = conversationId !== null && isDraftSessionKey(sessionKey);
  return wasOnOtherPage && hasBecomeConversation && !newRoute.conversationId
    ? { ...getSelectionAfterReturnToChat(selection), isPlaceGone: true }
    : { selection: getSelectionForRoute(selection, newRoute) };
}

/** Opens a conversation. The conversation's project is selected later, when it has been loaded. */
export const getSelectionForConversation = (
  selection: SelectedChatAndProject,
  conversationId: string,
): SelectionWithRoute => ({
  selection: {
    ...selection,
    ...HOME,
    conversationId,
    sessionKey: conversationSessionKey(conversationId),
  },
  route: getChatRoute(conversationId),
});

/** Returns the selection that opens a project with a new chat. */
export const getSelectionForProject = (
  selection: SelectedChatAndProject,
  project: Project | null,
): SelectionWithRoute => ({
  selection: withoutConversation({ ...selection, ...HOME, project }),
  route: '/',
});

export const getSelectionForProjectConversation = (
  selection: SelectedChatAndProject,
  project: Project | null,
  conversationId: string | null,
): SelectionWithRoute =>
  conversationId
    ? getSelectionForConversation({ ...selection, project }, conversationId)
    : getSelectionForProject(selection, project);

/**
 * Selects the conversation that was created for a new chat, without replacing the chat's page. Does nothing if the user
 * has opened another chat in the meantime.
 */
export function getSelectionAfterConversationCreation(
  selection: SelectedChatAndProject,
  createdConversationId: string,
  newChatSessionKey: string,
): SelectionWithRoute {
  if (selection.sessionKey !== newChatSessionKey) return { selection };
  const created = { ...selection, conversationId: createdConversationId };
  return selection.page === 'home'
    ? { selection: created, route: getChatRoute(createdConversationId) }
    : { selection: created };
}

/**
 * Returns the window's selection after a conversation was closed. The selection changes only if that conversation was
 * open. If the settings are open, they stay open.
 */
export function getSelectionWithoutConversation(
  selection: SelectedChatAndProject,
  conversationId: string,
): SelectionWithRoute {
  if (selection.conversationId !== conversationId) return { selection };
  const withoutChat = withoutConversation(selection);
  if (selection.page === 'settings') return { selection: withoutChat };
  return { selection: withoutChat, route: '/', isPlaceGone: true };
}

export const getSelectionWithReplacedProject = (
  selection: SelectedChatAndProject,
  newProject: Project,
): SelectionWithRoute => ({
  selection: selection.project === newProject ? selection : { ...selection, project: newProject },
});

/** Clears the selected project if the user has lost access to it. */
export const getSelectionWithoutProject = (
  selection: SelectedChatAndProject,
  projectId: string,
): SelectionWithRoute => ({
  selection: selection.project?.id === projectId ? { ...selection, project: null } : selection,
});

/**
 * Selects a project again if it couldn't be removed. Does nothing if the user has opened another project or chat in the
 * meantime.
 */
export const selectProjectIfNothingIsOpen = (
  selection: SelectedChatAndProject,
  project: Project,
): SelectionWithRoute => ({
  selection:
    selection.project || selection.conversationId
      ? selection
      : withoutConversation({ ...selection, project }),
});

/**
 * Updates the selection after the list of accessible projects has changed. If the selected project is no longer in the
 * list, selects another one or closes the chat.
 */
export function getSelectionAfterProjectListChange(
  selection: SelectedChatAndProject,
  accessibleProjects: readonly Project[],
  chooseOtherProject: () => Project | null,
  projectOfOpenChat: { id: string | null; isCollaborator: boolean } | null,
): SelectionWithRoute {
  const { conversationId, project: selectedProject } = selection;
  if (accessibleProjects.some(({ id }) => id === selectedProject?.id)) return { selection };
  if (accessibleProjects.length > 0) {
    const withOtherProject = { ...selection, project: chooseOtherProject() };
    return { selection: conversationId ? withOtherProject : withoutConversation(withOtherProject) };
  }

  // The user has lost access to all projects, so select none.
  const withoutProject = { ...selection, project: null };
  if (!conversationId) {
    return { selection: selectedProject ? withoutConversation(withoutProject) : withoutProject };
  }
  const chatProjectId = projectOfOpenChat?.id ?? null;
  const belongsToLostProject = chatProjectId !== null && chatProjectId === selectedProject?.id;
  // When access to a project is lost, closes its open chat. A chat that was shared with the user stays open, because
  // access to it is checked separately.
  if (!belongsToLostProject || projectOfOpenChat?.isCollaborator) {
    return { selection: withoutProject };
  }
  const withoutChat = withoutConversation(withoutProject);
  return selection.page === 'home'
    ? { selection: withoutChat, route: '/' }
    : { selection: withoutChat };
}
