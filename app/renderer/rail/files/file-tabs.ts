import { type FileTab, getAttachmentTabsKey } from './file-tab';

/** The location of the files that belong to the chat on screen. */
export interface FilePlace {
  scopeKey: string;
  projectId: string | null;
  projectPath: string | null;
  remoteConversationId: string | null;
}

/** All files that are open in the side panel. A chat shows only those of its own folder and conversation. */
export interface FileTabs {
  tabs: readonly FileTab[];
  /** The IDs of the tabs in the order in which they were last selected. The latest one comes last. */
  chosenIds: readonly string[];
  copiedTabId: string | null;
  conversationId: string | null;
  /** Null until it is known. */
  place: FilePlace | null;
  /** The ID of the project that was shown most recently. It is kept while the next chat is still loading. */
  projectId: string | null;
}

export const noFileTabs: FileTabs = {
  tabs: [],
  chosenIds: [],
  copiedTabId: null,
  conversationId: null,
  place: null,
  projectId: null,
};

const isOfConversation = (tab: FileTab, conversationId: string | null) =>
  conversationId !== null && tab.scope === getAttachmentTabsKey(conversationId);

export const getVisibleFileTabs = ({ tabs, conversationId, place }: FileTabs): FileTab[] =>
  tabs.filter((tab) => tab.scope === place?.scopeKey || isOfConversation(tab, conversationId));

export function activeFileTab(state: FileTabs): FileTab | null {
  const visibleTabs = getVisibleFileTabs(state);
  const id = state.chosenIds.findLast((chosen) => visibleTabs.some((tab) => tab.id === chosen));
  return visibleTabs.find((tab) => tab.id === id) ?? visibleTabs[0] ?? null;
}

export const selectFileTab = (state: FileTabs, id: string): FileTabs => ({
  ...state,
  chosenIds: [...state.chosenIds.filter((chosen) => chosen !== id), id],
});

/** Opens and selects a file. If the file is already open, its tab keeps its position, and the file is read again. */
export function openFileTab(state: FileTabs, tab: FileTab): FileTabs {
  const existingTab = state.tabs.find(({ id }) => id === tab.id);
  const openedTab = existingTab ? { ...tab, refreshToken: existingTab.refreshToken + 1 } : tab;
  const tabs = existingTab
    ? state.tabs.map((openTab) => (openTab === existingTab ? openedTab : openTab))
    : [...state.tabs, openedTab];
  return selectFileTab({ ...state, tabs }, tab.id);
}

export function removeFileTabs(state: FileTabs, shouldRemove: (tab: FileTab) => boolean): FileTabs {
  const tabs = state.tabs.filter((tab) => !shouldRemove(tab));
  if (tabs.length === state.tabs.length) return state;
  const isOpen = (id: string | null) => tabs.some((tab) => tab.id === id);
  return {
    ...state,
    tabs,
    chosenIds: state.chosenIds.filter(isOpen),
    copiedTabId: isOpen(state.copiedTabId) ? state.copiedTabId : null,
  };
}

/** Closes a file's tab. If the tab was selected, selects an adjacent tab. */
export function closeFileTab(state: FileTabs, id: string): FileTabs {
  const visibleTabs = getVisibleFileTabs(state);
  const index = visibleTabs.findIndex((tab) => tab.id === id);
  const successor = visibleTabs[index + 1] ?? visibleTabs[index - 1];
  const wasActive = activeFileTab(state)?.id === id;
  const remaining = removeFileTabs(state, (tab) => tab.id === id);
  return wasActive && successor ? selectFileTab(remaining, successor.id) : remaining;
}

export function markFileTabsForReload(state: FileTabs): FileTabs {
  const isHere = ({ scope }: FileTab) => scope === state.place?.scopeKey;
  if (!state.tabs.some(isHere)) return state;
  const refresh = (tab: FileTab) => ({ ...tab, refreshToken: tab.refreshToken + 1 });
  return { ...state, tabs: state.tabs.map((tab) => (isHere(tab) ? refresh(tab) : tab)) };
}

/** When a chat moves to another folder, opens the same files in that folder. */
function copyTabsToFolder(state: FileTabs, from: string, to: string): FileTabs {
  const getNewId = (id: string) => to + id.slice(from.length);
  const existingIds = new Set(state.tabs.map(({ id }) => id));
  const copiedTabs = state.tabs
    .filter((tab) => tab.scope === from && !existingIds.has(getNewId(tab.id)))
    .map((tab) => ({ ...tab, id: getNewId(tab.id), scope: to }));
  const chosenIds = state.chosenIds.flatMap((id) =>
    copiedTabs.some((tab) => tab.id === getNewId(id)) ? [id, getNewId(id)] : id,
  );
  return { ...state, tabs: [...state.tabs, ...copiedTabs], chosenIds };
}

/**
 * When the user switches to another chat, shows that chat's file tabs. If the project also changes, closes all file
 * tabs except those of the new chat's attachments.
 */
export function switchFileTabsToChat(
  state: FileTabs,
  conversationId: string | null,
  place: FilePlace | null,
): FileTabs {
  const newState = { ...state, conversationId, place };
  if (!place) return newState;
  const { projectId, scopeKey } = place;
  const isSameProject = state.projectId === projectId;
  const remainingTabs = isSameProject
    ? newState
    : removeFileTabs(newState, (tab) => !isOfConversation(tab, conversationId));

  const isSameChat = state.conversationId === conversationId;
  // The scope key identifies the folder in which the chat works.
  const previousScopeKey = isSameChat ? state.place?.scopeKey : undefined;
  const hasFolderChanged = previousScopeKey && previousScopeKey !== scopeKey;
  const tabs = hasFolderChanged
    ? copyTabsToFolder(remainingTabs, previousScopeKey, scopeKey)
    : remainingTabs;
  return { ...tabs, projectId };
}
