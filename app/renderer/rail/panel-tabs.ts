import {
  activeTabOf,
  type BrowserWorkspaceController,
} from './browser/browser-workspace-controller';
import type { RightRailOwner } from './state/rail-owner';
import type { RightRailTabId } from './state/rail-state';

/** What the user does with the tabs of the panel. Each tab of the browser has a page of its own. */
export class PanelTabs {
  constructor(
    readonly rail: RightRailOwner,
    readonly browser: BrowserWorkspaceController,
  ) {}

  /** Pages may also open and close by themselves. */
  follow = (): (() => void) => {
    let before = this.browser.getView().workspace;
    return this.browser.subscribe(() => {
      const { workspace } = this.browser.getView();
      if (workspace && workspace !== before) {
        const tabIds = workspace.tabs.map(({ tabId }) => tabId);
        const isSame = before?.workspaceId === workspace.workspaceId;
        // The panel may have forgotten pages of its chat, as after a crash.
        const added = workspace.tabs
          .filter((tab) =>
            isSame
              ? !before?.tabs.some(({ tabId }) => tabId === tab.tabId)
              : this.browser.isOfChat(tab),
          )
          .map(({ tabId }) => tabId);
        const { activeTabId } = workspace;
        this.rail.dispatch({ type: 'followPages', pages: { tabIds, activeTabId, added } });
      }
      before = workspace;
    });
  };

  create = async (id: RightRailTabId): Promise<void> => {
    if (id !== 'browser') return this.rail.dispatch({ type: 'createTab', id });
    await this.browser.whenResolved();
    this.rail.openTab('browser', (await this.browser.createTab()) ?? undefined);
  };

  /** With the tab its page goes: else it would run on where nobody can reach it. */
  close = (instanceId: string): void => {
    const { tabInstances } = this.rail.current.rail;
    const closed = tabInstances.find((one) => one.instanceId === instanceId);
    this.rail.dispatch({ type: 'closeInstance', instanceId });
    if (closed?.browserTabId) void this.browser.closeTab(closed.browserTabId);
  };

  reorder = (instanceIds: readonly string[]): void => {
    this.rail.dispatch({ type: 'reorderInstances', instanceIds });
    const pages = this.rail.current.rail.tabInstances.map(({ browserTabId }) => browserTabId);
    const tabIds = this.browser.getView().workspace?.tabs.map(({ tabId }) => tabId) ?? [];
    // Those of other chats in the same folder stand behind.
    const placeOf = (tabId: string) => pages.indexOf(tabId) + 1 || pages.length + 1;
    const ordered = tabIds.toSorted((a, b) => placeOf(a) - placeOf(b));
    if (ordered.join() !== tabIds.join()) void this.browser.reorderTabs(ordered);
  };

  /**
   * Shows the page in the tab that the user has before them, or in one of its own. Answers false where
   * the chat has no browser.
   */
  openPage = async (url: string): Promise<boolean> => {
    await this.browser.whenResolved();
    const view = this.browser.getView();
    if (!view.canUseBrowser) return false;
    const tab = activeTabOf(view);
    const { tabInstances } = this.rail.current.rail;
    const isOfChat = tabInstances.some(({ browserTabId }) => browserTabId === tab?.tabId);
    if (tab && (isOfChat || !tab.url)) {
      this.rail.openTab('browser', tab.tabId);
      await this.browser.navigateTab(tab.tabId, url);
    } else {
      const tabId = await this.browser.createTab(url);
      // Without one the panel says why.
      this.rail.openTab('browser', tabId ?? undefined);
    }
    return true;
  };
}
