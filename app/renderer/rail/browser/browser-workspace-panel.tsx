/*
 * Lays out the browser's toolbar, its notices and the area for the active tab's page, and decides
 * what fills that area: the page, a load error, the start page of the project's app, or an
 * invitation to open a tab. The state comes from the shared browser controller, and the toolbar,
 * the start page and the port notice report their requests through one tracker for the current
 * tab. The page itself isn't rendered here; the panel registers its area with the guest host and
 * passes keyboard focus to it.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { canShowPage } from '../../../features/browser-workspace/contract/browser-workspace';
import { PAGE_NOT_RESPONDING_MESSAGE } from '../../../features/browser-workspace/contract/page-messages';
import { Button, EmptyState, ErrorBanner } from '../../kit';
import { hasUserInteracted } from '../../kit/window-focus';
import type { PageAnnotationControl } from '../../screen-interfaces';
import { useSidePanelBrowser } from '../panel-tabs-context';
import { AnnotateButton } from './annotate-button';
import { PreviewStartPage } from './blank-page';
import { BrowserBar } from './browser-bar';
import { BrowserLoadErrorPage } from './browser-load-error-page';
import { getActiveTab, isStoppedPreview } from './browser-workspace-controller';
import { useBrowserWorkspaceGuestHost } from './guests/guest-host-context';
import { SignInAgainNotice } from './moved-pages-notice';
import { BlockedBrowserFeatureBanner } from './refused-request-banner';
import { useBrowserTabActionStatus } from './use-tab-request';
import { PreviewPortConflictNotice } from './wrong-preview-notice';
import './browser-workspace-panel.css';

interface BrowserWorkspacePanelProps {
  /**
   * Takes precedence over the workspace's active tab, as long as a tab with this ID exists.
   */
  chosenTabId?: string;
  /** Whether the panel shows the browser. If not, the page is hidden. */
  isOpen: boolean;
  /** Whether the chat runs on another computer. False for chats that run in the cloud. */
  isElsewhere: boolean;
  onAskAgent(prompt: string): void;
  pageMarking: PageAnnotationControl | null;
}

/** The toolbar of the built-in browser and the active tab's page, or the reason why there is no page. */
export function BrowserWorkspacePanel({
  chosenTabId,
  isOpen,
  isElsewhere,
  onAskAgent,
  pageMarking,
}: BrowserWorkspacePanelProps) {
  const { browser, view } = useSidePanelBrowser();
  const chosenTab = view.workspace?.tabs.find(({ tabId }) => tabId === chosenTabId);
  const tab = chosenTab ?? getActiveTab(view);
  const tabId = tab?.tabId ?? null;
  const request = useBrowserTabActionStatus(tabId);
  // The tab whose retry is under way. It keeps the error page mounted while the tab's own error is
  // empty.
  const [retriedTabId, setRetriedTabId] = useState<string | null>(null);
  const [lastTabId, setLastTabId] = useState(tabId);
  // Resets during rendering rather than in an effect, so that a retry begun on one tab doesn't
  // mark it as failed when the user comes back to it.
  if (tabId !== lastTabId) {
    setLastTabId(tabId);
    setRetriedTabId(null);
  }

  const panel = useRef<HTMLDivElement>(null);
  const address = useRef<HTMLInputElement>(null);
  const isBlank = tab !== null && tab.url.trim() === '';
  // biome-ignore lint/correctness/useExhaustiveDependencies: must focus the address field for each new tab
  useLayoutEffect(() => {
    const focused = document.activeElement;
    // Focus on the body means that no element has it. If the user is in a field outside the panel,
    // such as a text box elsewhere in the window, the focus is left there.
    const isHere = focused === document.body || panel.current?.contains(focused);
    const isNewTabShown = isOpen && isBlank;
    if (isNewTabShown && isHere && hasUserInteracted()) address.current?.focus();
  }, [isOpen, isBlank, tabId]);

  const host = useBrowserWorkspaceGuestHost();
  const area = useRef<HTMLDivElement>(null);
  const workspaceId = view.workspace?.workspaceId;
  useEffect(() => {
    // Returning the result of the registration as the effect's cleanup ends it when the panel
    // closes or the workspace changes.
    if (!isOpen || !workspaceId || !area.current) return;
    return host.registerForegroundTarget({
      element: area.current,
      workspaceId,
      onLeave: () => address.current?.focus(),
    });
  }, [host, isOpen, workspaceId]);

  // The null check must come first: without a tab, tabId and retriedTabId are both null and would
  // compare as equal.
  const hasFailed = tab !== null && (tab.loadErrorMessage !== '' || tabId === retriedTabId);
  // Chooses between the two failure screens. A failed address of the project's app, while that app
  // isn't running, leads to the start page; other failures lead to the error page.
  const isPreviewAway = hasFailed && isStoppedPreview(view, tab.url);
  // Keeps the start page of a blank tab visible while the app starts, even though a request is
  // under way then.
  const isStarting = view.workspace?.previewRuntime?.phase === 'starting';
  const isPage = tab !== null && !hasFailed && !isBlank;
  return (
    <div ref={panel} className="browser-panel">
      <BrowserBar
        browser={browser}
        tab={tab}
        request={request}
        addressRef={address}
        onArrival={() => {
          // Reads the controller's current view, because the one from this render can predate the
          // navigation. The focus moves only if the page loaded without an error and the user is
          // still in the address field.
          const hasPage = getActiveTab(browser.getView())?.loadErrorMessage === '';
          if (hasPage && document.activeElement === address.current) area.current?.focus();
        }}
      >
        {pageMarking && (
          <AnnotateButton
            annotationControl={pageMarking}
            workspaceId={workspaceId}
            tabId={isPage && canShowPage(tab) ? tab.tabId : undefined}
          />
        )}
      </BrowserBar>
      {request.error && request.error !== tab?.loadErrorMessage && (
        <ErrorBanner title={request.error} />
      )}
      {tab && <BlockedBrowserFeatureBanner key={tab.tabId} tab={tab} />}
      {tab?.isStuck && <ErrorBanner tone="warning" title={PAGE_NOT_RESPONDING_MESSAGE} />}
      {isPage && <SignInAgainNotice />}
      {isPage && <PreviewPortConflictNotice url={tab.url} trackRequest={request.trackRequest} />}
      {/* An element that passes the keyboard focus on to the page, which is drawn above it. */}
      <section ref={area} className="browser-view" aria-label="Page" tabIndex={isPage ? 0 : -1}>
        {hasFailed && !isPreviewAway && (
          <BrowserLoadErrorPage
            key={tab.tabId}
            error={{ code: tab.loadErrorCode, message: tab.loadErrorMessage, url: tab.url }}
            onRetry={() => browser.refreshTab(tab.tabId)}
            onRetryingChange={(isRetrying) => setRetriedTabId(isRetrying ? tab.tabId : null)}
            onAskAgent={onAskAgent}
          />
        )}
        {(isPreviewAway ||
          (!hasFailed && isBlank && !tab.isLoading && (!request.isUnderWay || isStarting))) && (
          <PreviewStartPage
            isProjectAppUrl={isPreviewAway}
            isPreviewUnavailableForChat={isElsewhere}
            trackRequest={request.trackRequest}
            onAskAgent={onAskAgent}
          />
        )}
        {!tab && (
          <EmptyState
            kind="browser"
            title="Browser workspace"
            description="Open a tab to attach a browser view."
            actions={
              <Button size="sm" onClick={() => void browser.createTab()}>
                New tab
              </Button>
            }
          />
        )}
      </section>
    </div>
  );
}
