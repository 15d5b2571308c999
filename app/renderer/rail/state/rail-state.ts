/** The tools of the side panel. */
const TAB_IDS = [
  'browser',
  'background-agents',
  'files',
  'diff',
  'changes',
  'board',
  'deployments',
  'team',
] as const;

export type RightRailTabId = (typeof TAB_IDS)[number];

/** A tab of the side panel. Several tabs can show the same tool. */
export interface RightRailTabInstance {
  instanceId: string;
  tabId: RightRailTabId;
  /** The ID of the page, for a tab that shows the browser. */
  browserTabId?: string;
}

/** The pages that are open in the chat's browser. */
export interface OpenPages {
  tabIds: readonly string[];
  activeTabId: string | null;
  /** The pages that were opened since the last update. */
  added: readonly string[];
}

export interface RightRailState {
  /** The tool that the active tab shows, such as the browser or the task board. Derived from `activeInstanceId`. */
  activeTab: RightRailTabId | null;
  activeInstanceId: string | null;
  tabInstances: readonly RightRailTabInstance[];
  panelWidth: number;
  /** Whether the side panel is closed. */
  allCollapsed: boolean;
}

export type RightRailAction =
  | { type: 'openTab' | 'createTab'; id: RightRailTabId; browserTabId?: string }
  | { type: 'closeTab'; id: RightRailTabId }
  | { type: 'selectInstance' | 'closeInstance'; instanceId: string }
  | { type: 'reorderInstances'; instanceIds: readonly string[] }
  | { type: 'setPanelWidth'; widthPx: number }
  | { type: 'setAllCollapsed'; collapsed: boolean }
  | { type: 'followPages'; pages: OpenPages };

export const DEFAULT_PANEL_WIDTH = 480;
export const MIN_PANEL_WIDTH = 360;
const DEFAULT_MAX_WIDTH = 640;
const MAX_WINDOW_SHARE = 0.7;

export const defaultRightRailState: RightRailState = {
  activeTab: null,
  activeInstanceId: null,
  tabInstances: [],
  panelWidth: DEFAULT_PANEL_WIDTH,
  allCollapsed: true,
};

/** Returns the current ID of a tool. Also accepts IDs from earlier versions. Returns null if there is no such tool. */
export function canonicalRightRailTabId(id: unknown): RightRailTabId | null {
  if (id === 'subagents' || id === 'background-tasks') return 'background-agents';
  return TAB_IDS.find((known) => known === id) ?? null;
}

export function maxPanelWidth(windowWidth: number | undefined): number {
  if (!windowWidth || !Number.isFinite(windowWidth) || windowWidth < 0) {
    return DEFAULT_MAX_WIDTH;
  }
  return Math.max(MIN_PANEL_WIDTH, Math.round(windowWidth * MAX_WINDOW_SHARE));
}

export const clampPanelWidth = (width: number, windowWidth: number | undefined): number =>
  Math.min(maxPanelWidth(windowWidth), Math.max(MIN_PANEL_WIDTH, Math.round(width)));

export function normalizeRightRailState(state: RightRailState): RightRailState {
  const { tabInstances, activeInstanceId } = state;
  const active =
    tabInstances.find(({ instanceId }) => instanceId === activeInstanceId) ?? tabInstances[0];
  return {
    ...state,
    activeInstanceId: active?.instanceId ?? null,
    activeTab: active?.tabId ?? null,
  };
}

let instanceCount = 0;
const newTabInstanceId = (tabId: RightRailTabId): string =>
  `${tabId}-${Date.now().toString(36)}-${(++instanceCount).toString(36)}`;

const newInstance = (tabId: RightRailTabId, browserTabId?: string): RightRailTabInstance => ({
  instanceId: newTabInstanceId(tabId),
  tabId,
  ...(browserTabId && { browserTabId }),
});

/**
 * Finds an open tab of the side panel that can show the given tool, such as the browser. For a web page, this is the
 * browser tab that already shows the page, or else an empty browser tab.
 */
function findUsableTab(
  tabs: readonly RightRailTabInstance[],
  tabId: RightRailTabId,
  browserTabId: string | undefined,
): RightRailTabInstance | undefined {
  const toolTabs = tabs.filter((tab) => tab.tabId === tabId);
  if (!browserTabId) return toolTabs[0];
  return (
    toolTabs.find((tab) => tab.browserTabId === browserTabId) ??
    toolTabs.find((tab) => !tab.browserTabId)
  );
}

/** Shows a tool in an open tab if one is suitable, or else in a new tab. With `isNew`, always opens a new tab. */
function openTabInstance(
  state: RightRailState,
  tabId: RightRailTabId,
  browserTabId: string | undefined,
  { isNew }: { isNew: boolean },
): RightRailState {
  const { tabInstances } = state;
  const existingTab = isNew ? undefined : findUsableTab(tabInstances, tabId, browserTabId);
  const selectedTab = existingTab ?? newInstance(tabId, browserTabId);
  return normalizeRightRailState({
    ...state,
    tabInstances: existingTab ? tabInstances : [...tabInstances, selectedTab],
    activeInstanceId: selectedTab.instanceId,
    allCollapsed: false,
  });
}

/** Closes a tab. If it was active, selects the next tab. If no tabs are left, the panel shows the menu for new tabs. */
function closeTabInstance(state: RightRailState, instanceId: string): RightRailState {
  const index = state.tabInstances.findIndex((instance) => instance.instanceId === instanceId);
  if (index < 0) return state;
  const remainingTabs = state.tabInstances.toSpliced(index, 1);
  const nextTab = remainingTabs[index] ?? remainingTabs.at(-1);
  const wasActive = state.activeInstanceId === instanceId;
  return normalizeRightRailState({
    ...state,
    tabInstances: remainingTabs,
    activeInstanceId: wasActive ? (nextTab?.instanceId ?? null) : state.activeInstanceId,
    allCollapsed: remainingTabs.length > 0 && state.allCollapsed,
  });
}

function reorderInstances(state: RightRailState, ids: readonly string[]): RightRailState {
  const getPosition = ({ instanceId }: RightRailTabInstance) => {
    const position = ids.indexOf(instanceId);
    return position < 0 ? ids.length : position;
  };
  const tabInstances = state.tabInstances.toSorted((a, b) => getPosition(a) - getPosition(b));
  return { ...state, tabInstances };
}

/** Shows another page in a browser tab, or no page. */
function showPageInTab(
  state: RightRailState,
  tab: RightRailTabInstance,
  page: string | undefined,
): RightRailState {
  if (tab.browserTabId === page) return state;
  const { instanceId, tabId } = tab;
  const newTab = { instanceId, tabId, ...(page && { browserTabId: page }) };
  const tabInstances = state.tabInstances.map((each) => (each === tab ? newTab : each));
  return { ...state, tabInstances };
}

/** Adds a tab for each page that has none yet. */
function addTabsForPages(state: RightRailState, pages: readonly string[]): RightRailState {
  const hasTab = (page: string) => state.tabInstances.some((tab) => tab.browserTabId === page);
  const newTabs = pages.filter((page) => !hasTab(page)).map((page) => newInstance('browser', page));
  if (newTabs.length === 0) return state;
  return normalizeRightRailState({
    ...state,
    tabInstances: [...state.tabInstances, ...newTabs],
  });
}

/** Updates the side panel's tabs to match the pages that are open in the built-in browser. */
function followPages(state: RightRailState, pages: OpenPages): RightRailState {
  const { tabIds: openPages, activeTabId: activePage, added } = pages;
  const isActivePageShown = state.tabInstances.some((tab) => tab.browserTabId === activePage);
  const nextPage = activePage && !isActivePageShown ? activePage : undefined;
  const tabsWithoutPage = state.tabInstances.filter(({ tabId, browserTabId }) => {
    const isPageOpen = browserTabId && openPages.includes(browserTabId);
    return tabId === 'browser' && !isPageOpen;
  });

  let newState = state;
  for (const tab of tabsWithoutPage) {
    const isActive = tab.instanceId === state.activeInstanceId;
    // When the active tab's page is closed, the tab shows the page that is now active in the browser. If no page is
    // left, the tab stays open and empty. If another tab already shows the active page, this tab closes.
    const staysOpen = isActive && (nextPage || openPages.length === 0);
    if (staysOpen) {
      newState = showPageInTab(newState, tab, nextPage);
    } else if (isActive || tab.browserTabId) {
      // Closing the last tab resets `allCollapsed`, which would open the side panel, so remember its value.
      const { allCollapsed } = state;
      newState = { ...closeTabInstance(newState, tab.instanceId), allCollapsed };
    }
  }
  return addTabsForPages(newState, added);
}

/** Returns the state after an action. Returns the same object if the action has changed nothing. */
export function rightRailReducer(
  state: RightRailState,
  action: RightRailAction,
  windowWidth: number | undefined,
): RightRailState {
  switch (action.type) {
    case 'openTab':
      return openTabInstance(state, action.id, action.browserTabId, { isNew: false });
    case 'createTab':
      return openTabInstance(state, action.id, action.browserTabId, { isNew: true });
    // Closes the active tab if it shows the given tool.
    case 'closeTab':
      return state.activeTab === action.id && state.activeInstanceId
        ? closeTabInstance(state, state.activeInstanceId)
        : state;
    case 'closeInstance':
      return closeTabInstance(state, action.instanceId);
    case 'selectInstance': {
      const { instanceId } = action;
      if (!state.tabInstances.some((instance) => instance.instanceId === instanceId)) return state;
      const isShown = state.activeInstanceId === instanceId && !state.allCollapsed;
      return isShown
        ? state
        : normalizeRightRailState({ ...state, activeInstanceId: instanceId, allCollapsed: false });
    }
    case 'reorderInstances':
      return reorderInstances(state, action.instanceIds);
    case 'setPanelWidth': {
      const panelWidth = clampPanelWidth(action.widthPx, windowWidth);
      return panelWidth === state.panelWidth ? state : { ...state, panelWidth };
    }
    case 'setAllCollapsed':
      return state.allCollapsed === action.collapsed
        ? state
        : { ...state, allCollapsed: action.collapsed };
    case 'followPages':
      return followPages(state, action.pages);
  }
}
