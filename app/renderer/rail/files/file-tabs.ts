import { attachmentScope, type FileTab } from './file-tab';

/** Where the files of the chat on screen lie. */
export interface FilePlace {
  scopeKey: string;
  projectId: string | null;
  projectPath: string | null;
  /** Set when they lie on another computer. */
  remoteConversationId: string | null;
}

/** All files that are open in the panel. A chat shows those of its own place. */
export interface FileTabs {
  tabs: readonly FileTab[];
  /** Tabs in the order in which they were last chosen. */
  chosenIds: readonly string[];
  copiedTabId: string | null;
  conversationId: string | null;
  /** Null while it is not known. */
  place: FilePlace | null;
  /** The project of the last place. */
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
  conversationId !== null && tab.scope === attachmentScope(conversationId);

export const shownFileTabs = ({ tabs, conversationId, place }: FileTabs): FileTab[] =>
  tabs.filter((tab) => tab.scope === place?.scopeKey || isOfConversation(tab, conversationId));

export function activeFileTab(state: FileTabs): FileTab | null {
  const shown = shownFileTabs(state);
  const id = state.chosenIds.findLast((chosen) => shown.some((tab) => tab.id === chosen));
  return shown.find((tab) => tab.id === id) ?? shown[0] ?? null;
}

export const chooseFileTab = (state: FileTabs, id: string): FileTabs => ({
  ...state,
  chosenIds: [...state.chosenIds.filter((chosen) => chosen !== id), id],
});

/** What is opened again keeps its place, and is read anew. */
export function openFileTab(state: FileTabs, tab: FileTab): FileTabs {
  const known = state.tabs.find(({ id }) => id === tab.id);
  const opened = known ? { ...tab, refreshToken: known.refreshToken + 1 } : tab;
  const tabs = known
    ? state.tabs.map((one) => (one === known ? opened : one))
    : [...state.tabs, opened];
  return chooseFileTab({ ...state, tabs }, tab.id);
}

export function removeFileTabs(state: FileTabs, isGone: (tab: FileTab) => boolean): FileTabs {
  const tabs = state.tabs.filter((tab) => !isGone(tab));
  if (tabs.length === state.tabs.length) return state;
  const isLeft = (id: string | null) => tabs.some((tab) => tab.id === id);
  return {
    ...state,
    tabs,
    chosenIds: state.chosenIds.filter(isLeft),
    copiedTabId: isLeft(state.copiedTabId) ? state.copiedTabId : null,
  };
}

/** Its neighbour takes the place of an active tab. */
export function closeFileTab(state: FileTabs, id: string): FileTabs {
  const shown = shownFileTabs(state);
  const place = shown.findIndex((tab) => tab.id === id);
  const successor = shown[place + 1] ?? shown[place - 1];
  const wasActive = activeFileTab(state)?.id === id;
  const left = removeFileTabs(state, (tab) => tab.id === id);
  return wasActive && successor ? chooseFileTab(left, successor.id) : left;
}

export function refreshFileTabs(state: FileTabs): FileTabs {
  const isHere = ({ scope }: FileTab) => scope === state.place?.scopeKey;
  if (!state.tabs.some(isHere)) return state;
  const refresh = (tab: FileTab) => ({ ...tab, refreshToken: tab.refreshToken + 1 });
  return { ...state, tabs: state.tabs.map((tab) => (isHere(tab) ? refresh(tab) : tab)) };
}

/** A chat that goes on in another folder takes its files along. */
function followChat(state: FileTabs, from: string, to: string): FileTabs {
  const idIn = (id: string) => to + id.slice(from.length);
  const known = new Set(state.tabs.map(({ id }) => id));
  const moved = state.tabs
    .filter((tab) => tab.scope === from && !known.has(idIn(tab.id)))
    .map((tab) => ({ ...tab, id: idIn(tab.id), scope: to }));
  const chosenIds = state.chosenIds.flatMap((id) =>
    moved.some((tab) => tab.id === idIn(id)) ? [id, idIn(id)] : id,
  );
  return { ...state, tabs: [...state.tabs, ...moved], chosenIds };
}

/** Chats of one project keep their files, each those of its own folder; another project ends them. */
export function enterFilePlace(
  state: FileTabs,
  conversationId: string | null,
  place: FilePlace | null,
): FileTabs {
  const entered = { ...state, conversationId, place };
  if (!place) return entered;
  const { projectId, scopeKey } = place;
  const left =
    state.projectId === projectId
      ? entered
      : removeFileTabs(entered, (tab) => !isOfConversation(tab, conversationId));
  const last = state.place?.scopeKey;
  const hasMoved = state.conversationId === conversationId && last && last !== scopeKey;
  return { ...(hasMoved ? followChat(left, last, scopeKey) : left), projectId };
}
