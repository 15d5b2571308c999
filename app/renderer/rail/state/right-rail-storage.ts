import { isRecord } from '../../../../base/common/is-record';
import {
  parseStoredRecord,
  readStoredText,
  type WindowStorage,
} from '../../services/navigation/window-storage';
import {
  canonicalRightRailTabId,
  clampPanelWidth,
  DEFAULT_PANEL_WIDTH,
  defaultRightRailState,
  normalizeRightRailState,
  type RightRailState,
  type RightRailTabInstance,
} from './rail-state';

const PREFIX = 'vostrel.right-rail.v4:';
/** The key prefix of earlier versions, which stored one panel for each project instead of each chat. */
const PROJECT_PREFIX = 'vostrel.right-rail.v3:';

/** Returns the key under which a chat's panel is stored. All new chats of a project share a key. */
export const rightRailScopeKey = (
  projectScope: string | null,
  conversationId: string | null,
): string => JSON.stringify([projectScope, conversationId ?? '__project_landing__']);

export function getProjectIdFromChatPanelKey(
  chatPanelKey: string | null,
  expectedConversationId: string,
): string | null {
  try {
    const [projectScope, conversation] = JSON.parse(chatPanelKey ?? '[]');
    return conversation === expectedConversationId && typeof projectScope === 'string'
      ? projectScope
      : null;
  } catch {
    return null;
  }
}

export const rightRailStorageKey = (scopeKey: string): string =>
  PREFIX + encodeURIComponent(scopeKey || 'global');

function readTabInstances(stored: unknown): RightRailTabInstance[] {
  const instances = new Map<string, RightRailTabInstance>();
  for (const entry of Array.isArray(stored) ? stored : []) {
    if (!isRecord(entry)) continue;
    const { instanceId, browserTabId } = entry;
    const tabId = canonicalRightRailTabId(entry.tabId);
    if (tabId && typeof instanceId === 'string' && !instances.has(instanceId)) {
      const page = typeof browserTabId === 'string' ? { browserTabId } : {};
      instances.set(instanceId, { instanceId, tabId, ...page });
    }
  }
  return [...instances.values()];
}

/** Reads the stored panel of a chat. Invalid parts are ignored. */
export function readRightRailState(
  storage: WindowStorage | null,
  windowWidth: number | undefined,
  scopeKey: string,
  projectScope: string | null,
): RightRailState {
  const projectKey = PROJECT_PREFIX + encodeURIComponent(projectScope || 'global');
  const ownText = readStoredText(storage, rightRailStorageKey(scopeKey));
  // If no panel state is stored for the chat yet, uses the state that an earlier version of the application stored for
  // the whole project.
  const stored = parseStoredRecord(ownText ?? readStoredText(storage, projectKey) ?? '');
  if (!stored) return defaultRightRailState;

  const width = typeof stored.panelWidth === 'number' ? stored.panelWidth : DEFAULT_PANEL_WIDTH;
  // Earlier versions stored only which tool the active tab showed, not the tab's ID.
  const legacyTab = canonicalRightRailTabId(stored.activeTab);
  const instances = readTabInstances(stored.tabInstances);
  if (instances.length === 0 && legacyTab) {
    instances.push({ instanceId: `${stored.activeTab}-legacy`, tabId: legacyTab });
  }
  return normalizeRightRailState({
    activeTab: null,
    activeInstanceId: typeof stored.activeInstanceId === 'string' ? stored.activeInstanceId : null,
    tabInstances: instances,
    panelWidth: clampPanelWidth(width, windowWidth),
    allCollapsed: ownText === null || stored.allCollapsed === true,
  });
}
