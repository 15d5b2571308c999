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
  /** The tool of the active tab. It is derived from `activeInstanceId`. */
  activeTab: RightRailTabId | null;
  activeInstanceId: string | null;
  tabInstances: readonly RightRailTabInstance[];
  panelWidth: number;
  /** Whether the panel is closed. Its tabs are kept. */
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

/** Returns the current ID of a tool, which may be given by a former ID. Returns null if there is no such tool. */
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

function openTabInstance(
  state: RightRailState,
  tabId: RightRailTabId,
  browserTabId: string | undefined,
  isNew: boolean,
): RightRailState {
  const candidates = isNew ? [] : state.tabInstances.filter((one) => one.tabId === tabId);
  const known = browserTabId
    ? (candidates.find((one) => one.browserTabId === browserTabId) ??
      candidates.find((one) => !one.browserTabId))
    : candidates[0];
  const shown = known ?? newInstance(tabId, browserTabId);
  return normalizeRightRailState({
    ...state,
    tabInstances: known ? state.tabInstances : [...state.tabInstances, shown],
    activeInstanceId: shown.instanceId,
    allCollapsed: false,
  });
}

/** Closes a tab. If it was active, selects the next one. Without any tabs, the panel shows the menu for new ones. */
function closeTabInstance(state: RightRailState, instanceId: string): RightRailState {
  const index = state.tabInstances.findIndex((one) => one.instanceId === instanceId);
  if (index < 0) return state;
  const tabInstances = state.tabInstances.toSpliced(index, 1);
  const successor = tabInstances[index] ?? tabInstances.at(-1);
  return normalizeRightRailState({
    ...state,
    tabInstances,
    activeInstanceId:
      state.activeInstanceId === instanceId
        ? (successor?.instanceId ?? null)
        : state.activeInstanceId,
    allCollapsed: tabInstances.length > 0 && state.allCollapsed,
  });
}

function reorderInstances(state: RightRailState, ids: readonly string[]): RightRailState {
  const getPosition = ({ instanceId }: RightRailTabInstance) => {
    const place = ids.indexOf(instanceId);
    return place < 0 ? ids.length : place;
  };
  const tabInstances = state.tabInstances.toSorted((a, b) => getPosition(a) - getPosition(b));
  return { ...state, tabInstances };
}

/**
 * Updates the browser tabs after pages were opened or closed. A tab closes together with its page. Only the active tab
 * can stay open: it then shows the browser's new active page, or becomes empty if no pages are left.
 */
function followPages(state: RightRailState, pages: OpenPages): RightRailState {
  const { tabIds, activeTabId, added } = pages;
  const hasTab = (page: string) => state.tabInstances.some((one) => one.browserTabId === page);
  const successor = activeTabId && !hasTab(activeTabId) ? activeTabId : undefined;
  const isPageGone = ({ tabId, browserTabId }: RightRailTabInstance) =>
    tabId === 'browser' && !(browserTabId && tabIds.includes(browserTabId));

  let next = state;
  for (const instance of state.tabInstances.filter(isPageGone)) {
    const { instanceId, tabId, browserTabId } = instance;
    const isActive = instanceId === state.activeInstanceId;
    if (isActive && (successor || tabIds.length === 0)) {
      if (successor === browserTabId) continue;
      const kept = { instanceId, tabId, ...(successor && { browserTabId: successor }) };
      const tabInstances = next.tabInstances.map((one) => (one === instance ? kept : one));
      next = { ...next, tabInstances };
    } else if (isActive || browserTabId) {
      next = { ...closeTabInstance(next, instanceId), allCollapsed: state.allCollapsed };
    }
  }
  const pagesWithoutTab = added.filter(
    (page) => !next.tabInstances.some((one) => one.browserTabId === page),
  );
  if (pagesWithoutTab.length === 0) return next;
  const opened = pagesWithoutTab.map((page) => newInstance('browser', page));
  return normalizeRightRailState({ ...next, tabInstances: [...next.tabInstances, ...opened] });
}

/** Returns the state after an action. If nothing has changed, it is the same object. */
export function rightRailReducer(
  state: RightRailState,
  action: RightRailAction,
  windowWidth: number | undefined,
): RightRailState {
  switch (action.type) {
    case 'openTab':
      return openTabInstance(state, action.id, action.browserTabId, false);
    case 'createTab':
      return openTabInstance(state, action.id, action.browserTabId, true);
    case 'closeTab':
      return state.activeTab === action.id && state.activeInstanceId
        ? closeTabInstance(state, state.activeInstanceId)
        : state;
    case 'closeInstance':
      return closeTabInstance(state, action.instanceId);
    case 'selectInstance': {
      const { instanceId } = action;
      if (!state.tabInstances.some((one) => one.instanceId === instanceId)) return state;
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
