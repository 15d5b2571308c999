import type {
  BrowserTab,
  BrowserWorkspaceStateSnapshot,
} from '../../features/browser-workspace/contract/browser-workspace';
import {
  activeTabOf,
  type BrowserWorkspaceController,
  isStoppedPreview,
  previewUrlOf,
} from './browser/browser-workspace-controller';
import { PreviewRevisionClaims } from './browser/revision-claims';
import { isSameSite } from './browser/same-site';
import type { RightRailOwner } from './state/rail-owner';
import type { RightRailTabId } from './state/rail-state';

/** What the user does with the tabs of the panel. Each tab of the browser has a page of its own. */
export class PanelTabs {
  private readonly claims = new PreviewRevisionClaims();
  private opening: Promise<void> | null = null;
  /** Which version of a published site each tab has shown last. */
  private readonly versions = new Map<string, string>();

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
              ? !before?.tabs.some(({ tabId }) => tabId === tab.tabId) &&
                (tab.conversationId === null || this.browser.isOfChat(tab))
              : this.browser.isOfChat(tab),
          )
          .map(({ tabId }) => tabId);
        const { activeTabId } = workspace;
        this.rail.dispatch({ type: 'followPages', pages: { tabIds, activeTabId, added } });
        // An agent has closed it; a browser that was taken away has no tabs.
        const isClosed = isSame && before?.visible && !workspace.visible && tabIds.length > 0;
        if (isClosed && this.rail.current.rail.activeTab === 'browser') {
          this.rail.setAllCollapsed(true);
        }
        void this.revealIfWanted(workspace);
        void this.openPreviewIfWanted(workspace);
      }
      before = workspace;
    });
  };

  /** An agent wants the user to see its page, also one that it opened before they came to its chat. */
  private async revealIfWanted(workspace: BrowserWorkspaceStateSnapshot): Promise<void> {
    const { workspaceId, browserOpenRevision: revision, activeTabId } = workspace;
    if (!this.claims.claim(workspaceId, 'browser', revision)) return;
    this.rail.openTab('browser', activeTabId ?? undefined);
    const shown = await this.browser.show();
    if (!shown?.success) this.claims.release(workspaceId, 'browser', revision);
  }

  /** The project's app has started: its page opens once for each time that somebody wanted it. */
  private async openPreviewIfWanted(workspace: BrowserWorkspaceStateSnapshot): Promise<void> {
    const { workspaceId, previewOpenRevision: revision, previewRuntime } = workspace;
    const url = previewUrlOf(this.browser.getView());
    if (!url || !this.claims.claimPreview(workspaceId, revision, previewRuntime.updatedAt)) return;
    try {
      await this.openSite(url);
    } catch {
      this.claims.release(workspaceId, 'preview', revision);
    }
  }

  showChanges = (): void => this.rail.openTab('changes');

  create = async (id: RightRailTabId): Promise<void> => {
    if (id !== 'browser') return this.rail.dispatch({ type: 'createTab', id });
    // Pressed twice, a button still opens one page.
    this.opening ??= this.openBlankPage().finally(() => {
      this.opening = null;
    });
    await this.opening;
  };

  private async openBlankPage(): Promise<void> {
    await this.browser.whenResolved();
    this.rail.openTab('browser', (await this.browser.createTab()) ?? undefined);
  }

  /** With the tab its page goes: else it would run on where nobody can reach it. */
  close = async (instanceId: string): Promise<void> => {
    const { tabInstances } = this.rail.current.rail;
    const closed = tabInstances.find((one) => one.instanceId === instanceId);
    if (closed?.browserTabId && !(await this.browser.leaveTab(closed.browserTabId))) return;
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
    if (url === previewUrlOf(view)) return this.openSite(url);
    const tab = activeTabOf(view);
    if (tab && (this.isInPanel(tab) || !tab.url)) await this.navigate(tab, url);
    else await this.openInNewTab(url);
    return true;
  };

  /**
   * Shows a whole site, such as the project's app: where the user is on it already, what he does there
   * stays. It takes no other page's place. Answers as `openPage` does.
   */
  openSite = async (url: string): Promise<boolean> => {
    await this.browser.whenResolved();
    const view = this.browser.getView();
    if (!view.canUseBrowser) return false;
    const active = activeTabOf(view);
    const own = (view.workspace?.tabs ?? []).filter((tab) => tab === active || this.isInPanel(tab));
    // The one before the user counts first.
    const tabs = [...own.filter((tab) => tab === active), ...own];
    const there = tabs.find((tab) => isSameSite(tab.url, url) && this.isInPanel(tab));
    const blank = tabs.find((tab) => !tab.url);
    if (there) {
      this.rail.openTab('browser', there.tabId);
      await this.browser.activateTab(there.tabId);
      if (there.loadErrorMessage) await this.browser.refreshTab(there.tabId);
    } else if (blank) await this.navigate(blank, url);
    else await this.openInNewTab(url);
    return true;
  };

  /** The tab of a published site is before the user, who wants no earlier version than this. */
  showVersion = (tabId: string, version: string): void => {
    const last = this.versions.get(tabId);
    this.versions.set(tabId, version);
    // A failure stands on the page.
    if (last && last !== version) this.browser.refreshTab(tabId, true).catch(() => {});
  };

  /** In a blank tab or the app's own, which says how far it is and then shows the app. */
  startPreview = async (): Promise<void> => {
    const view = this.browser.getView();
    const tab = activeTabOf(view);
    const isOfApp = tab !== null && isStoppedPreview(view, tab.url);
    if (tab && (!tab.url || isOfApp)) this.rail.openTab('browser', tab.tabId);
    else await this.create('browser');
    await this.browser.runPreview();
  };

  private isInPanel = ({ tabId }: BrowserTab): boolean =>
    this.rail.current.rail.tabInstances.some(({ browserTabId }) => browserTabId === tabId);

  private async navigate({ tabId }: BrowserTab, url: string): Promise<void> {
    this.rail.openTab('browser', tabId);
    await this.browser.navigateTab(tabId, url);
  }

  private async openInNewTab(url: string): Promise<void> {
    const tabId = await this.browser.createTab(url);
    // Without one the panel says why.
    this.rail.openTab('browser', tabId ?? undefined);
  }
}
