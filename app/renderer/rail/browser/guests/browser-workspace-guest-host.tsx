import { type KeyboardEvent, type ReactNode, useEffect, useMemo, useState } from 'react';
import {
  type BrowserWorkspaceStateSnapshot,
  canShowPage,
} from '../../../../features/browser-workspace/contract/browser-workspace';
import { getBrowserWorkspacesApi } from '../../../services/platform/main-process';
import { BrowserWorkspaceWebview } from './browser-workspace-webview';
import { type ForegroundTarget, type GuestHost, GuestHostContext } from './guest-host-context';
import { type Size, useMeasureBrowserPageArea } from './use-page-area';
import { useRunningWorkspaces } from './use-running-workspaces';
import './browser-workspace-guest-host.css';

/** The size of pages that haven't been visible yet. */
const DEFAULT_SIZE: Size = { width: 480, height: 720 };

interface BrowserWorkspaceGuestHostProps {
  currentWorkspace: BrowserWorkspaceStateSnapshot | null;
  /**
   * Whether chats and their side panels are on screen. If not, for example in the settings, the built-in browser hides
   * its pages.
   */
  foregroundEnabled?: boolean;
  /** The application's content. */
  children: ReactNode;
}

/**
 * Keeps the pages of all browser tabs in one container and positions the active page over the side panel. Moving a
 * page's element within the document would reload the page.
 */
export function BrowserWorkspaceGuestHost({
  currentWorkspace,
  foregroundEnabled = true,
  children,
}: BrowserWorkspaceGuestHostProps) {
  const workspaces = useRunningWorkspaces(currentWorkspace);
  const [target, setTarget] = useState<ForegroundTarget | null>(null);
  const [container, setContainer] = useState<HTMLElement | null>(null);
  const shownTarget = foregroundEnabled ? target : null;
  const { area, sizes } = useMeasureBrowserPageArea(shownTarget);

  const host = useMemo<GuestHost>(
    () => ({
      registerForegroundTarget(newTarget) {
        setTarget(newTarget);
        return () =>
          setTarget((currentTarget) =>
            currentTarget?.element === newTarget.element &&
            currentTarget.workspaceId === newTarget.workspaceId
              ? null
              : currentTarget,
          );
      },
    }),
    [],
  );

  useEffect(() => {
    if (!target?.onInteraction) return;
    return getBrowserWorkspacesApi()?.onGuestInteraction(({ workspaceId }) => {
      if (workspaceId === target.workspaceId) target.onInteraction?.();
    });
  }, [target]);

  // When the page becomes visible, move the focus from the panel to it.
  const element = shownTarget?.element;
  useEffect(() => {
    if (!element || !container) return;
    const focusPage = () =>
      container.querySelector<HTMLElement>('.is-active:not(.is-background)')?.focus();
    if (document.activeElement === element) focusPage();
    element.addEventListener('focus', focusPage);
    return () => element.removeEventListener('focus', focusPage);
  });
  const leaveOnF6 = (event: KeyboardEvent) => {
    if (event.key !== 'F6') return;
    event.preventDefault();
    target?.onLeave?.();
  };

  // Puts the visible workspace last, because the last workspace takes precedence if several contain the same tab.
  const shownWorkspaces = workspaces.filter(
    (each) => each.workspaceId === currentWorkspace?.workspaceId,
  );
  const workspaceIdByTab = new Map(
    [...workspaces, ...shownWorkspaces].flatMap(({ workspaceId, tabs }) =>
      tabs.map(({ tabId }) => [tabId, workspaceId] as const),
    ),
  );

  return (
    <GuestHostContext value={host}>
      {children}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only lets keyboard users leave the pages inside */}
      <div
        ref={setContainer}
        className="browser-workspace__background-host"
        data-close-tab-scope="side-panel"
        onKeyDown={leaveOnF6}
      />
      {workspaces.flatMap(({ workspaceId, partition, visible, tabs, activeTabId }) => {
        const isForeground = visible && shownTarget?.workspaceId === workspaceId;
        const bounds = isForeground && area?.workspaceId === workspaceId ? area.bounds : null;
        const ownTabs = tabs.filter(({ tabId }) => workspaceIdByTab.get(tabId) === workspaceId);
        return ownTabs.map((tab) => (
          <BrowserWorkspaceWebview
            key={tab.tabId}
            workspaceId={workspaceId}
            tabId={tab.tabId}
            partition={tab.partition ?? partition}
            active={
              isForeground &&
              tab.tabId === activeTabId &&
              tab.url.trim() !== '' &&
              canShowPage(tab) &&
              !tab.loadErrorMessage
            }
            isLoading={tab.isLoading}
            mountTarget={container}
            foregroundBounds={bounds}
            backgroundViewport={sizes[workspaceId] ?? DEFAULT_SIZE}
            onInteraction={isForeground ? target?.onInteraction : undefined}
          />
        ));
      })}
    </GuestHostContext>
  );
}
