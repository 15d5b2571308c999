import type {
  BrowserTab,
  BrowserWorkspaceStateSnapshot,
} from '../../features/browser-workspace/contract/browser-workspace';
import {
  type BrowserWorkspaceController,
  getActiveTab,
  getPreviewUrl,
  isStoppedPreview,
} from './browser/browser-workspace-controller';
import { PreviewRevisionClaims } from './browser/preview-revision-claims';
import { isSameSite } from './browser/same-site';
import type { SidePanelStore } from './state/rail-owner';
import type { RightRailTabId } from './state/rail-state';

/** Opens, closes and arranges the tabs of the side panel. Each browser tab in the panel shows a page of its own. */
export class PanelTabs {
  private readonly claims = new PreviewRevisionClaims();
  private opening: Promise<void> | null = null;
  /** The last version of the published app that each browser tab has shown. */
  private readonly versions = new Map<string, string>();

  constructor(
    readonly rail: SidePanelStore,
    readonly browser: BrowserWorkspaceController,
  ) {}

  /**
   * Adds and removes tabs when pages are opened or closed from outside the panel, such as by an agent. Stops when the
   * returned function is called.
   */
  follow = (): (() => void) => {
    let previousWorkspace = this.browser.getView().workspace;
    return this.browser.subscribe(() => {
      const { workspace } = this.browser.getView();
      if (workspace && workspace !== previousWorkspace) {
        const tabIds = workspace.tabs.map(({ tabId }) => tabId);
        const isSame = previousWorkspace?.workspaceId === workspace.workspaceId;
        const added = this.findPagesToAdd(workspace, previousWorkspace);
        const { activeTabId } = workspace;
        this.rail.dispatch({ type: 'followPages', pages: { tabIds, activeTabId, added } });
        const wasHidden =
          isSame && previousWorkspace?.visible && !workspace.visible && tabIds.length > 0;
        if (wasHidden && this.rail.current.rail.activeTab === 'browser') {
          this.rail.setAllCollapsed(true);
        }
        void this.showBrowserIfRequested(workspace);
        void this.openPreviewIfRequested(workspace);
      }
      previousWorkspace = workspace;
    });
  };

  /** Returns the IDs of the browser pages that don't have a tab in the side panel yet. */
  private findPagesToAdd(
    workspace: BrowserWorkspaceStateSnapshot,
    previousWorkspace: BrowserWorkspaceStateSnapshot | null,
  ): string[] {
    const isSame = previousWorkspace?.workspaceId === workspace.workspaceId;
    const previousIds = isSame ? previousWorkspace.tabs.map(({ tabId }) => tabId) : [];
    const isMissing = (tab: BrowserTab) => {
      if (!isSame) return this.browser.belongsToChat(tab);
      const isNew = !previousIds.includes(tab.tabId);
      return isNew && (tab.conversationId === null || this.browser.belongsToChat(tab));
    };
    return workspace.tabs.filter(isMissing).map(({ tabId }) => tabId);
  }

  /** Shows the browser if an agent has requested that, even if the request was made before the user opened the chat. */
  private async showBrowserIfRequested(workspace: BrowserWorkspaceStateSnapshot): Promise<void> {
    const { workspaceId, browserOpenRevision: revision, activeTabId } = workspace;
    if (!this.claims.claim(workspaceId, 'browser', revision)) return;
    this.rail.openTab('browser', activeTabId ?? undefined);
    const response = await this.browser.show();
    if (!response?.success) this.claims.release(workspaceId, 'browser', revision);
  }

  /**
   * Opens the preview if an agent has requested that and the project's app is running. Each request opens it only once.
   */
  private async openPreviewIfRequested(workspace: BrowserWorkspaceStateSnapshot): Promise<void> {
    const { workspaceId, previewOpenRevision: revision, previewRuntime } = workspace;
    const previewUrl = getPreviewUrl(this.browser.getView());
    if (!previewUrl || !this.claims.claimPreview(workspaceId, revision, previewRuntime.updatedAt))
      return;
    try {
      await this.openSite(previewUrl);
    } catch {
      this.claims.release(workspaceId, 'preview', revision);
    }
  }

  showChanges = (): void => this.rail.openTab('changes');

  create = async (id: RightRailTabId): Promise<void> => {
    if (id !== 'browser') return this.rail.dispatch({ type: 'createTab', id });
    // Opens only one page if the user clicks the button twice in a row.
    this.opening ??= this.openBlankPage().finally(() => {
      this.opening = null;
    });
    await this.opening;
  };

  private async openBlankPage(): Promise<void> {
    await this.browser.whenResolved();
    this.rail.openTab('browser', (await this.browser.createTab()) ?? undefined);
  }

  /**
   * Closes a tab and its page, which would otherwise continue to run invisibly. Does nothing if the page asks for
   * confirmation and the user decides to stay.
   */
  close = async (instanceId: string): Promise<void> => {
    const { tabInstances } = this.rail.current.rail;
    const page = tabInstances.find((tab) => tab.instanceId === instanceId)?.browserTabId;
    const canClose = page ? await this.browser.leaveTab(page) : true;
    if (!canClose) return;
    this.rail.dispatch({ type: 'closeInstance', instanceId });
    if (page) void this.browser.closeTab(page);
  };

  reorder = (instanceIds: readonly string[]): void => {
    this.rail.dispatch({ type: 'reorderInstances', instanceIds });
    const pages = this.rail.current.rail.tabInstances.map(({ browserTabId }) => browserTabId);
    const tabIds = this.browser.getView().workspace?.tabs.map(({ tabId }) => tabId) ?? [];
    const getPosition = (tabId: string) => pages.indexOf(tabId) + 1 || pages.length + 1;
    const ordered = tabIds.toSorted((a, b) => getPosition(a) - getPosition(b));
    if (ordered.join() !== tabIds.join()) void this.browser.reorderTabs(ordered);
  };

  /** Opens a URL in the side panel's browser. Returns false if the chat has no browser. */
  openPage = async (url: string): Promise<boolean> => {
    await this.browser.whenResolved();
    const view = this.browser.getView();
    if (!view.canUseBrowser) return false;
    if (url === getPreviewUrl(view)) return this.openSite(url);
    const tab = getActiveTab(view);
    if (tab && (this.isInPanel(tab) || !tab.url)) await this.navigate(tab, url);
    else await this.openInNewTab(url);
    return true;
  };

  /**
   * Opens a site, such as the project's app, without replacing another page. If a tab already shows the site, selects
   * it and leaves its page as it is. Returns false if the chat has no browser.
   */
  openSite = async (url: string): Promise<boolean> => {
    await this.browser.whenResolved();
    const view = this.browser.getView();
    if (!view.canUseBrowser) return false;
    const activeTab = getActiveTab(view);
    const panelTabs = (view.workspace?.tabs ?? []).filter((tab) => this.isInPanel(tab));
    // The active tab comes first, because it is preferred if several tabs are suitable.
    const tabs = activeTab ? [activeTab, ...panelTabs] : panelTabs;

    const tabOfSite = tabs.find((tab) => isSameSite(tab.url, url) && this.isInPanel(tab));
    const emptyTab = tabs.find((tab) => !tab.url);
    if (tabOfSite) {
      this.rail.openTab('browser', tabOfSite.tabId);
      await this.browser.activateTab(tabOfSite.tabId);
      if (tabOfSite.loadErrorMessage) await this.browser.refreshTab(tabOfSite.tabId);
    } else if (emptyTab) {
      await this.navigate(emptyTab, url);
    } else {
      await this.openInNewTab(url);
    }
    return true;
  };

  /** Reloads the tab if it still shows another version of the published app. */
  showVersion = (tabId: string, version: string): void => {
    const lastVersion = this.versions.get(tabId);
    this.versions.set(tabId, version);
    if (lastVersion && lastVersion !== version)
      this.browser.refreshTab(tabId, true).catch(() => {});
  };

  /**
   * Starts the project's app. Shows its progress in the active tab if this tab is empty or belongs to the app, and
   * otherwise in a new tab.
   */
  startPreview = async (): Promise<void> => {
    const view = this.browser.getView();
    const tab = getActiveTab(view);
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
    this.rail.openTab('browser', tabId ?? undefined);
  }
}
