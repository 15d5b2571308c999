import type {
  BrowserCloseResult,
  BrowserNavigateParams,
  BrowserNavigateResult,
  BrowserOpenParams,
  BrowserOpenResult,
  BrowserRefreshParams,
  BrowserRefreshResult,
  BrowserSetViewportParams,
  BrowserSetViewportResult,
  BrowserStatusParams,
  BrowserStatusResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { withAbortSignal } from '../../../../../base/common/deadline';
import { getErrorMessage } from '../../../../../base/common/message-of';
import {
  type BrowserError,
  emptyBrowserError,
  isBlankBrowserUrl,
  normalizeAndValidateBrowserUrl,
} from '../../contract/browser-url';
import { PAGE_NOT_RESPONDING_MESSAGE } from '../../contract/page-messages';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from '../browser-workspace-types';
import { resolveCloudPreviewReference } from '../cloud-preview-references';
import type { BrowserLoadResult } from '../guest-contract';
import type { WorkspaceTabs } from '../workspace-tabs';
import { pageInspectionWithTimeout } from './action-time';
import {
  BrowserInspectionTimeoutError,
  browserContextError,
  browserToolError,
  NOT_OPEN_ERROR,
} from './tool-errors';
import type { TabCall, ToolTargets } from './tool-targets';

const MAX_LOADING_MS = 30_000;

const isWithin = (value: number, min: number, max: number) =>
  Number.isInteger(value) && value >= min && value <= max;

const errorOf = (loaded: BrowserLoadResult): BrowserError =>
  loaded.ok ? emptyBrowserError() : loaded.error;

/** Implements the tools with which agents open, load and close pages. */
export class PageOperations {
  constructor(
    private readonly targets: ToolTargets,
    private readonly tabs: Pick<WorkspaceTabs, 'setVisible'>,
  ) {}

  async openToolTarget(
    workspace: BrowserWorkspaceRecord,
    params: BrowserOpenParams,
    signal: AbortSignal,
  ): Promise<BrowserOpenResult> {
    const { targets } = this;
    const tab = targets.show(workspace, params);
    if (params.focus) targets.reveal(workspace, tab, params.conversationId);
    const hasUrl = !isBlankBrowserUrl(params.url);
    const requestedUrl = hasUrl ? params.url : await resolveCloudPreviewReference(tab.url);
    const { url, error } = normalizeAndValidateBrowserUrl(requestedUrl);
    if (error) {
      targets.saveAndNotify(workspace);
      return { success: false, opened: false, state: targets.stateOf(workspace, tab), error };
    }
    const loaded = await this.load(workspace, tab, params, url, signal);
    return {
      success: loaded.ok,
      opened: loaded.ok,
      state: targets.stateOf(workspace, tab),
      error: errorOf(loaded),
    };
  }

  async navigateToolTarget(
    workspace: BrowserWorkspaceRecord,
    params: BrowserNavigateParams,
    signal: AbortSignal,
  ): Promise<BrowserNavigateResult> {
    const { targets } = this;
    const tab = targets.show(workspace, params);
    if (tab.tabId === workspace.activeTabId) {
      targets.reveal(workspace, tab, params.conversationId);
    }
    const { url = '', error } = normalizeAndValidateBrowserUrl(params.url);
    const createResult = (failure: BrowserError | null): BrowserNavigateResult => ({
      success: failure === null,
      navigated: failure === null,
      state: targets.stateOf(workspace, tab),
      error: failure ?? emptyBrowserError(),
      finalUrl: failure ? '' : url,
    });
    if (error || isBlankBrowserUrl(url)) {
      targets.saveAndNotify(workspace);
      return createResult(error ?? browserContextError());
    }
    const loaded = await this.load(workspace, tab, params, url, signal);
    return createResult(loaded.ok ? null : loaded.error);
  }

  async refreshToolTarget(
    workspace: BrowserWorkspaceRecord,
    params: BrowserRefreshParams,
    signal: AbortSignal,
  ): Promise<BrowserRefreshResult> {
    const tab = this.targets.show(workspace, params);
    const loaded = await this.load(workspace, tab, params, tab.url, signal);
    return {
      success: loaded.ok,
      refreshed: loaded.ok,
      state: this.targets.stateOf(workspace, tab),
      error: errorOf(loaded),
    };
  }

  statusToolTarget(
    workspace: BrowserWorkspaceRecord,
    params: BrowserStatusParams,
  ): BrowserStatusResult {
    const tab = this.targets.findTabOfCall(workspace, params);
    const success = tab !== undefined && workspace.visible;
    const state = this.targets.stateOf(workspace, tab);
    return { success, state, error: success ? emptyBrowserError() : NOT_OPEN_ERROR };
  }

  async closeToolTarget(
    workspace: BrowserWorkspaceRecord,
    { conversationId }: TabCall,
  ): Promise<BrowserCloseResult> {
    const { targets } = this;
    // Hides the browser, unless a chat other than the agent's own is open next to the browser.
    if (targets.canChangeActiveTab(workspace, conversationId)) {
      for (const { tabId } of workspace.tabs) {
        await targets.guests.emulate(workspace.workspaceId, tabId, null).catch(() => {});
      }
      await this.tabs.setVisible(workspace.workspaceId, false);
      targets.saveAndNotify(workspace);
    }
    const state = targets.stateOf(workspace, targets.findTabOfChat(workspace, conversationId));
    return { success: true, closed: true, state, error: emptyBrowserError() };
  }

  async setViewportToolTarget(
    workspace: BrowserWorkspaceRecord,
    params: BrowserSetViewportParams,
  ): Promise<BrowserSetViewportResult> {
    const { width, height, reset } = params;
    const { targets } = this;
    const { workspaceId } = workspace;
    const prepared = reset
      ? { error: null, ...(await targets.prepare(workspace, params)) }
      : await targets.prepareInteraction(workspace, params);
    const { tab, guest } = prepared;
    const createResult = (error: BrowserError | null): BrowserSetViewportResult => ({
      success: error === null,
      applied: error === null && !reset,
      width: reset ? 0 : width,
      height: reset ? 0 : height,
      state: targets.stateOf(workspace, tab),
      error: error ?? emptyBrowserError(),
    });
    if (prepared.error || !guest) return createResult(prepared.error ?? NOT_OPEN_ERROR);
    if (!reset && !(isWithin(width, 320, 3840) && isWithin(height, 240, 2160))) {
      return createResult(
        browserToolError(
          'invalid_viewport',
          'Viewport must be 320-3840 pixels wide and 240-2160 pixels high.',
        ),
      );
    }
    const pane = targets.guests.getViewport(workspaceId, tab.tabId);
    if (!reset && !pane) {
      return createResult(
        browserToolError(
          'viewport_bounds_unavailable',
          'The browser pane dimensions are unavailable.',
        ),
      );
    }
    try {
      const viewport = pane && {
        width,
        height,
        scale: Math.min(1, pane.width / width, pane.height / height),
      };
      await targets.guests.emulate(workspaceId, tab.tabId, reset ? null : (viewport ?? null));
      return createResult(null);
    } catch (error) {
      const otherwise = reset ? 'Failed to reset viewport.' : 'Failed to set viewport.';
      return createResult(browserToolError('viewport_failed', getErrorMessage(error) || otherwise));
    }
  }

  private async load(
    workspace: BrowserWorkspaceRecord,
    tab: BrowserTabRecord,
    { conversationId }: TabCall,
    url: string,
    signal: AbortSignal,
  ): Promise<BrowserLoadResult> {
    const { guests } = this.targets;
    if (isBlankBrowserUrl(url)) {
      guests.makeBlank(workspace.workspaceId, tab);
      this.targets.saveAndNotify(workspace);
      return { ok: true };
    }
    // Any chat can use a blank tab. As soon as a chat opens a page in the tab, the tab belongs to that chat.
    if (isBlankBrowserUrl(tab.url)) tab.conversationId = conversationId;
    const guest = await withAbortSignal(
      () => guests.ensure(workspace.workspaceId, tab.tabId),
      signal,
    );
    const loading = guests.load(workspace, tab, guest, url, 'agent');
    let stopWatching = () => {};
    const stuck = new Promise<BrowserLoadResult>((resolve) => {
      stopWatching = guest.on('stuck-changed', () => {
        const error = browserToolError('page_stuck', PAGE_NOT_RESPONDING_MESSAGE);
        if (guest.isStuck()) resolve({ ok: false, error });
      });
    });
    // Waits only for a limited time, because some pages can be used long before they have finished loading. The agent
    // is then told that the page is still loading.
    const loadedOrStuck = Promise.race([loading, stuck]).finally(stopWatching);
    return pageInspectionWithTimeout(loadedOrStuck, MAX_LOADING_MS, signal).catch((error) => {
      if (!(error instanceof BrowserInspectionTimeoutError)) throw error;
      const message = 'The page is still loading. Look at it with browser_snapshot.';
      return { ok: false, error: browserToolError('load_timeout', message) };
    });
  }
}
