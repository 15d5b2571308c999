import type { Project } from '../../services/cloud/projects/project';
import type { AppRoute } from '../../services/navigation/app-route';
import {
  chooseChatSessionKey,
  conversationSessionKey,
  isDraftSessionKey,
  newDraftSessionKey,
} from '../../services/navigation/chat-session-key';

/** The page, chat and project that are open. Only the functions in this file change them, always together. */
export interface Selection {
  page: AppRoute['page'];
  inviteToken: string | null;
  conversationId: string | null;
  /** Identifies the chat page. A new key creates a new page. */
  sessionKey: string;
  /** The project in which new chats are created. A conversation that is still loading may belong to another project. */
  project: Project | null;
}

/** The page, chat and project to open, and the new address if it changes. */
export interface SelectionChange {
  selection: Selection;
  route?: string;
  /**
   * Whether the previous address is no longer valid. If so, the new one replaces it in the history, so that going back
   * doesn't lead there.
   */
  isPlaceGone?: boolean;
}

export const getChatRoute = (conversationId: string) => `/chat/${conversationId}`;

const HOME = { page: 'home', inviteToken: null } as const;

const withoutConversation = (selection: Selection): Selection => ({
  ...selection,
  conversationId: null,
  sessionKey: newDraftSessionKey(selection.project?.id ?? null),
});

export function createSelectionForRoute({
  page,
  conversationId,
  inviteToken,
}: AppRoute): Selection {
  return {
    page,
    inviteToken: inviteToken ?? null,
    conversationId,
    sessionKey: conversationId ? conversationSessionKey(conversationId) : newDraftSessionKey(null),
    project: null,
  };
}

/** Selects the project of the history entry to which the user has navigated. */
export function getSelectionForHistoryProject(selection: Selection, project: Project): Selection {
  const selectionWithProject = { ...selection, project };
  const isOtherDraft = !selection.conversationId && selection.project?.id !== project.id;
  return isOtherDraft ? withoutConversation(selectionWithProject) : selectionWithProject;
}

/** Returns the page and chat to show for a new address. Opening the settings doesn't close the current chat. */
export function getSelectionForRoute(selection: Selection, route: AppRoute): Selection {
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
  selection: Selection,
  page: Exclude<Selection['page'], 'home'>,
): SelectionChange => ({
  selection: { ...selection, page, inviteToken: null },
  route: `/${page}`,
});

/** Returns to the open chat from another page, such as the settings. */
export const getSelectionForOpenChat = (selection: Selection): SelectionChange => ({
  selection: { ...selection, ...HOME },
  route: selection.conversationId ? getChatRoute(selection.conversationId) : '/',
});

/**
 * Returns the selection after the user has gone back or forward. If the user returns to a new chat whose conversation
 * has been created in the meantime, selects that conversation.
 */
export function getSelectionForHistoryNavigation(
  selection: Selection,
  route: AppRoute,
): SelectionChange {
  const { page, conversationId, sessionKey } = selection;
  const wasOnOtherPage = page !== 'home' && route.page === 'home';
  const hasBecomeConversation = conversationId !== null && isDraftSessionKey(sessionKey);
  return wasOnOtherPage && hasBecomeConversation && !route.conversationId
    ? { ...getSelectionForOpenChat(selection), isPlaceGone: true }
    : { selection: getSelectionForRoute(selection, route) };
}

/** Opens a conversation. The conversation's project is selected later, when it has been loaded. */
export const getSelectionForConversation = (
  selection: Selection,
  conversationId: string,
): SelectionChange => ({
  selection: {
    ...selection,
    ...HOME,
    conversationId,
    sessionKey: conversationSessionKey(conversationId),
  },
  route: getChatRoute(conversationId),
});

/** Opens a project with a new chat. */
export const getSelectionForProject = (
  selection: Selection,
  project: Project | null,
): SelectionChange => ({
  selection: withoutConversation({ ...selection, ...HOME, project }),
  route: '/',
});

export const getSelectionForProjectConversation = (
  selection: Selection,
  project: Project | null,
  conversationId: string | null,
): SelectionChange =>
  conversationId
    ? getSelectionForConversation({ ...selection, project }, conversationId)
    : getSelectionForProject(selection, project);

/**
 * Selects the conversation that was created for a new chat, without replacing the chat's page. Does nothing if the user
 * has opened another chat in the meantime.
 */
export function getSelectionForCreatedConversation(
  selection: Selection,
  conversationId: string,
  sessionKey: string,
): SelectionChange {
  if (selection.sessionKey !== sessionKey) return { selection };
  const created = { ...selection, conversationId };
  return selection.page === 'home'
    ? { selection: created, route: getChatRoute(conversationId) }
    : { selection: created };
}

/** Closes a conversation. Does nothing if another conversation is open. If the settings are open, they stay open. */
export function getSelectionWithoutConversation(
  selection: Selection,
  conversationId: string,
): SelectionChange {
  if (selection.conversationId !== conversationId) return { selection };
  const withoutChat = withoutConversation(selection);
  if (selection.page === 'settings') return { selection: withoutChat };
  return { selection: withoutChat, route: '/', isPlaceGone: true };
}

export const getSelectionWithProject = (
  selection: Selection,
  project: Project,
): SelectionChange => ({
  selection: selection.project === project ? selection : { ...selection, project },
});

/** Clears the selected project if the user has lost access to it. */
export const getSelectionWithoutProject = (
  selection: Selection,
  projectId: string,
): SelectionChange => ({
  selection: selection.project?.id === projectId ? { ...selection, project: null } : selection,
});

/** Selects a project again after removing it has failed. Does nothing if the user has opened something else since. */
export const getSelectionWithRestoredProject = (
  selection: Selection,
  project: Project,
): SelectionChange => ({
  selection:
    selection.project || selection.conversationId
      ? selection
      : withoutConversation({ ...selection, project }),
});

/**
 * Updates the selection after the list of accessible projects has changed. If the selected project is no longer in the
 * list, selects another one or closes the chat.
 */
export function getSelectionForAvailableProjects(
  selection: Selection,
  projects: readonly Project[],
  chooseProject: () => Project | null,
  openConversationProject: { id: string | null; isCollaborator: boolean } | null,
): SelectionChange {
  const { conversationId, project: selectedProject } = selection;
  if (projects.some(({ id }) => id === selectedProject?.id)) return { selection };
  if (projects.length > 0) {
    const changed = { ...selection, project: chooseProject() };
    return { selection: conversationId ? changed : withoutConversation(changed) };
  }

  const withoutProject = { ...selection, project: null };
  if (!conversationId) {
    return { selection: selectedProject ? withoutConversation(withoutProject) : withoutProject };
  }
  const chatProjectId = openConversationProject?.id ?? null;
  const belongsToLostProject = chatProjectId !== null && chatProjectId === selectedProject?.id;
  // Keeps chats open that were shared with the user, because access to them is checked separately.
  if (!belongsToLostProject || openConversationProject?.isCollaborator) {
    return { selection: withoutProject };
  }
  const closed = withoutConversation(withoutProject);
  return selection.page === 'home' ? { selection: closed, route: '/' } : { selection: closed };
}
