/*
 * Carries out agents' requests to create, list, activate and close tabs. Each successful action
 * ends in `list`, so the agent always gets the tabs as they are after the change. Requests that
 * can't be carried out, such as an invalid address or an unknown tab, return a failure without
 * changing the workspace.
 */
import type {
  BrowserTabParams,
  BrowserTabsResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import {
  type BrowserError,
  emptyBrowserError,
  normalizeAndValidateBrowserUrl,
} from '../../contract/browser-url';
import type { BrowserWorkspaceRecord } from '../browser-workspace-types';
import { PAGE_ASKS_TO_STAY } from '../guest/page-use';
import type { WorkspaceTabs } from '../workspace-tabs';
import { browserToolError } from './tool-errors';
import type { ToolTargets } from './tool-targets';

export type TabAction = 'create' | 'list' | 'activate' | 'close';

/** Implements the tools with which agents create, list, activate and close tabs. */
export class TabTools {
  constructor(
    private readonly targets: ToolTargets,
    private readonly tabs: WorkspaceTabs,
  ) {}

  async manageToolTabs(
    workspace: BrowserWorkspaceRecord,
    action: TabAction,
    params: BrowserTabParams,
  ): Promise<BrowserTabsResult> {
    const { workspaceId } = workspace;
    const { conversationId, tabId } = params;
    // The list of tabs is empty in a failure. The active tab here is the workspace's, whereas a
    // successful result names the chat's.
    const createFailure = (error: BrowserError): BrowserTabsResult => ({
      success: false,
      error,
      tabs: [],
      activeTabId: workspace.activeTabId ?? '',
      tabId: action === 'create' ? '' : tabId,
    });
    // Handled before the lookup below, because a new tab has no ID yet.
    if (action === 'create') {
      const { url, error } = normalizeAndValidateBrowserUrl(params.url);
      if (error) return createFailure(error);
      // The new tab is activated unless `activate` is explicitly false.
      return this.create(workspace, conversationId, url, params.activate ?? true);
    }
    const tab = workspace.tabs.find((each) => each.tabId === tabId);
    // Listing needs no tab, so an unknown ID is accepted there and returned unchanged.
    if (action !== 'list' && !tab) {
      return createFailure(
        browserToolError(
          'browser_tab_not_found',
          'The requested tab does not exist in this workspace. Use browser_tab_list.',
        ),
      );
    }
    if (action === 'activate' && tab) {
      this.targets.show(workspace, params);
      this.targets.reveal(workspace, tab, conversationId);
      this.targets.saveAndNotify(workspace);
    }
    if (action === 'close') {
      // Must come before closing, because the page can object to being left. In that case the tab
      // stays open and the agent is told why.
      if (!(await this.targets.guests.leave(workspaceId, tabId, 'agent')))
        return createFailure(PAGE_ASKS_TO_STAY);
      await this.tabs.closeTab(workspaceId, tabId);
    }
    return this.list(workspace, conversationId, tabId);
  }

  private async create(
    workspace: BrowserWorkspaceRecord,
    conversationId: string,
    url: string,
    activate: boolean,
  ): Promise<BrowserTabsResult> {
    // Set even if the new tab isn't activated.
    workspace.visible = true;
    const tab = this.tabs.addTab(workspace, url, conversationId);
    if (activate) this.targets.reveal(workspace, tab, conversationId);
    // Comes last, so that the new tab and its activation are saved and announced together.
    this.targets.saveAndNotify(workspace);
    return this.list(workspace, conversationId, tab.tabId);
  }

  private list(
    workspace: BrowserWorkspaceRecord,
    conversationId: string,
    tabId: string,
  ): BrowserTabsResult {
    // Active means the tab of this conversation, so two chats in one workspace can get different
    // answers. The ID is empty if the chat has no tab.
    const activeTabId = this.targets.findTabOfChat(workspace, conversationId)?.tabId ?? '';
    return {
      success: true,
      error: emptyBrowserError(),
      tabs: workspace.tabs.map((tab) => ({
        tabId: tab.tabId,
        url: tab.url,
        title: tab.title,
        active: tab.tabId === activeTabId,
        isLoading: tab.isLoading,
        loadError: tab.loadErrorMessage,
      })),
      activeTabId,
      tabId,
    };
  }
}
