/** The panel beside the chat, which the window's texts call "side panel": its tabs and its width. */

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

/** One tool may be open in several tabs. */
export interface RightRailTabInstance {
  instanceId: string;
  tabId: RightRailTabId;
  /** The page that a tab of the browser shows. */
  browserTabId?: string;
}

/** The pages that are open in the chat's browser. */
export interface OpenPages {
  tabIds: readonly string[];
  activeTabId: string | null;
  /** Opened since the panel heard of them last. */
  added: readonly string[];
}

export interface RightRailState {
  /** Follows from the active instance. */
  activeTab: RightRailTabId | null;
  activeInstanceId: string | null;
  tabInstances: readonly RightRailTabInstance[];
  panelWidth: number;
  /** The panel is closed; its tabs stay. */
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
const MAX_WIDTH_WITHOUT_WINDOW = 640;
const MAX_SHARE = 0.7;

export const defaultRightRailState: RightRailState = {
  activeTab: null,
  activeInstanceId: null,
  tabInstances: [],
  panelWidth: DEFAULT_PANEL_WIDTH,
  allCollapsed: true,
};

/** Earlier names of a tool lead to the one that it has now. */
export function canonicalRightRailTabId(id: unknown): RightRailTabId | null {
  if (id === 'subagents' || id === 'background-tasks') return 'background-agents';
  return TAB_IDS.find((known) => known === id) ?? null;
}

export function maxPanelWidth(windowWidth: number | undefined): number {
  if (!windowWidth || !Number.isFinite(windowWidth) || windowWidth < 0) {
    return MAX_WIDTH_WITHOUT_WINDOW;
  }
  return Math.max(MIN_PANEL_WIDTH, Math.round(windowWidth * MAX_SHARE));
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
  const ofTool = isNew ? [] : state.tabInstances.filter((one) => one.tabId === tabId);
  const known = browserTabId
    ? (ofTool.find((one) => one.browserTabId === browserTabId) ??
      ofTool.find((one) => !one.browserTabId))
    : ofTool[0];
  const shown = known ?? newInstance(tabId, browserTabId);
  return normalizeRightRailState({
    ...state,
    tabInstances: known ? state.tabInstances : [...state.tabInstances, shown],
    activeInstanceId: shown.instanceId,
    allCollapsed: false,
  });
}

/** The tab that moves into its place becomes active; without any the panel offers its tools. */
function closeTabInstance(state: RightRailState, instanceId: string): RightRailState {
  const place = state.tabInstances.findIndex((one) => one.instanceId === instanceId);
  if (place < 0) return state;
  const tabInstances = state.tabInstances.toSpliced(place, 1);
  const successor = tabInstances[place] ?? tabInstances.at(-1);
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
  const placeOf = ({ instanceId }: RightRailTabInstance) => {
    const place = ids.indexOf(instanceId);
    return place < 0 ? ids.length : place;
  };
  const tabInstances = state.tabInstances.toSorted((a, b) => placeOf(a) - placeOf(b));
  return { ...state, tabInstances };
}

/**
 * Every page has one tab. A tab whose page has gone closes, but the one that the user looks at takes
 * the page that the browser shows now, unless that has a tab.
 */
function followPages(state: RightRailState, pages: OpenPages): RightRailState {
  const { tabIds, activeTabId, added } = pages;
  const hasTab = (page: string) => state.tabInstances.some((one) => one.browserTabId === page);
  const successor = activeTabId && !hasTab(activeTabId) ? activeTabId : undefined;
  const isOver = ({ tabId, browserTabId }: RightRailTabInstance) =>
    tabId === 'browser' && !(browserTabId && tabIds.includes(browserTabId));

  let next = state;
  for (const instance of state.tabInstances.filter(isOver)) {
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
  const unseen = added.filter(
    (page) => !next.tabInstances.some((one) => one.browserTabId === page),
  );
  if (unseen.length === 0) return next;
  const opened = unseen.map((page) => newInstance('browser', page));
  return normalizeRightRailState({ ...next, tabInstances: [...next.tabInstances, ...opened] });
}

/** What changes nothing answers the very same state. */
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
