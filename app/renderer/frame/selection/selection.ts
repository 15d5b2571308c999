import type { Project } from '../../services/cloud/projects/project';
import type { AppRoute } from '../../services/navigation/app-route';
import {
  chooseChatSessionKey,
  conversationSessionKey,
  isDraftSessionKey,
  newDraftSessionKey,
} from '../../services/navigation/chat-session-key';

/** Where the user is. These five change together, and only here. */
export interface Selection {
  page: AppRoute['page'];
  inviteToken: string | null;
  conversationId: string | null;
  /** Names the chat page: another key is another page. */
  sessionKey: string;
  /** The one for new chats; the open conversation may be of another until its project is loaded. */
  project: Project | null;
}

/** A change of the selection, and where the address goes with it. */
export interface SelectionStep {
  selection: Selection;
  route?: string;
  /** Back shall not lead to where the user was. */
  isPlaceGone?: boolean;
}

export const chatRoute = (conversationId: string) => `/chat/${conversationId}`;

const HOME = { page: 'home', inviteToken: null } as const;

const withoutConversation = (selection: Selection): Selection => ({
  ...selection,
  conversationId: null,
  sessionKey: newDraftSessionKey(selection.project?.id ?? null),
});

export function startSelection({ page, conversationId, inviteToken }: AppRoute): Selection {
  return {
    page,
    inviteToken: inviteToken ?? null,
    conversationId,
    sessionKey: conversationId ? conversationSessionKey(conversationId) : newDraftSessionKey(null),
    project: null,
  };
}

/** A new chat of another project is another page: what is written in one stays there. */
export function comeBackTo(selection: Selection, project: Project): Selection {
  const there = { ...selection, project };
  const isOtherDraft = !selection.conversationId && selection.project?.id !== project.id;
  return isOtherDraft ? withoutConversation(there) : there;
}

/** The address has changed. A visit to the settings keeps the conversation open. */
export function followRoute(selection: Selection, route: AppRoute): Selection {
  const { page, conversationId, inviteToken = null } = route;
  const there = { ...selection, page, inviteToken };
  if (page === 'settings') return there;
  const freshKey = newDraftSessionKey(selection.project?.id ?? null);
  const sessionKey = chooseChatSessionKey(
    conversationId,
    selection.conversationId,
    selection.sessionKey,
    freshKey,
  );
  return { ...there, conversationId, sessionKey };
}

export const openPage = (
  selection: Selection,
  page: Exclude<Selection['page'], 'home'>,
): SelectionStep => ({
  selection: { ...selection, page, inviteToken: null },
  route: `/${page}`,
});

/** The chat is as it was left. */
export const returnToChat = (selection: Selection): SelectionStep => ({
  selection: { ...selection, ...HOME },
  route: selection.conversationId ? chatRoute(selection.conversationId) : '/',
});

/**
 * The address has changed. It still says that the chat is new, where one comes back to it from another page
 * and its first prompt has made a conversation of it meanwhile.
 */
export function followAddress(selection: Selection, route: AppRoute): SelectionStep {
  const { page, conversationId, sessionKey } = selection;
  const wasAway = page !== 'home' && route.page === 'home';
  const hasBecomeOld = conversationId !== null && isDraftSessionKey(sessionKey);
  return wasAway && hasBecomeOld && !route.conversationId
    ? { ...returnToChat(selection), isPlaceGone: true }
    : { selection: followRoute(selection, route) };
}

/** Its project follows when it is loaded. */
export const openConversation = (selection: Selection, conversationId: string): SelectionStep => ({
  selection: {
    ...selection,
    ...HOME,
    conversationId,
    sessionKey: conversationSessionKey(conversationId),
  },
  route: chatRoute(conversationId),
});

/** With a new chat in it. */
export const openProject = (selection: Selection, project: Project | null): SelectionStep => ({
  selection: withoutConversation({ ...selection, ...HOME, project }),
  route: '/',
});

export const openProjectConversation = (
  selection: Selection,
  project: Project | null,
  conversationId: string | null,
): SelectionStep =>
  conversationId
    ? openConversation({ ...selection, project }, conversationId)
    : openProject(selection, project);

/**
 * The draft of that page has become a conversation: the page stays, and so does what lies over it.
 * Whoever has gone to another chat meanwhile stays there.
 */
export function takeCreatedConversation(
  selection: Selection,
  conversationId: string,
  sessionKey: string,
): SelectionStep {
  if (selection.sessionKey !== sessionKey) return { selection };
  const created = { ...selection, conversationId };
  return selection.page === 'home'
    ? { selection: created, route: chatRoute(conversationId) }
    : { selection: created };
}

/** Nothing happens when the user is somewhere else by now; the settings stay over it. */
export function leaveConversation(selection: Selection, conversationId: string): SelectionStep {
  if (selection.conversationId !== conversationId) return { selection };
  const left = withoutConversation(selection);
  if (selection.page === 'settings') return { selection: left };
  return { selection: left, route: '/', isPlaceGone: true };
}

/** The same project as a newer record, or the open conversation's own. */
export const followProject = (selection: Selection, project: Project): SelectionStep => ({
  selection: selection.project === project ? selection : { ...selection, project },
});

/** The user may not see the project any more. */
export const loseProject = (selection: Selection, projectId: string): SelectionStep => ({
  selection: selection.project?.id === projectId ? { ...selection, project: null } : selection,
});

/** The project was left to be removed, and is still there. Whoever has gone elsewhere stays there. */
export const returnToProject = (selection: Selection, project: Project): SelectionStep => ({
  selection:
    selection.project || selection.conversationId
      ? selection
      : withoutConversation({ ...selection, project }),
});

/** What the projects that the user may see say about the selected one. */
export function reconcileProjects(
  selection: Selection,
  projects: readonly Project[],
  chooseProject: () => Project | null,
  openConversationProject: { id: string | null; isCollaborator: boolean } | null,
): SelectionStep {
  if (projects.some(({ id }) => id === selection.project?.id)) return { selection };
  if (projects.length > 0) {
    const chosen = { ...selection, project: chooseProject() };
    return { selection: selection.conversationId ? chosen : withoutConversation(chosen) };
  }
  const without = { ...selection, project: null };
  // Shared chats need no project of one's own; their access is checked by itself.
  const goesAlong =
    openConversationProject !== null &&
    openConversationProject.id !== null &&
    openConversationProject.id === selection.project?.id &&
    !openConversationProject.isCollaborator;
  if (!selection.conversationId) {
    return { selection: selection.project ? withoutConversation(without) : without };
  }
  if (!goesAlong) return { selection: without };
  return {
    selection: withoutConversation(without),
    ...(selection.page === 'home' && { route: '/' }),
  };
}
