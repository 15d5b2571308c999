import { type KeyboardEvent, type ReactNode, useEffect, useMemo, useState } from 'react';
import {
  type BrowserWorkspaceStateSnapshot,
  isPageThere,
} from '../../../../features/browser-workspace/contract/browser-workspace';
import { browserWorkspaces } from '../../../services/platform/main-process';
import { BrowserWorkspaceWebview } from './browser-workspace-webview';
import { type ForegroundTarget, type GuestHost, GuestHostContext } from './guest-host-context';
import { useHeldWorkspaces } from './use-held-workspaces';
import { type Size, usePageArea } from './use-page-area';
import './browser-workspace-guest-host.css';

/** Of pages whose panel was never open. */
const DEFAULT_SIZE: Size = { width: 480, height: 720 };

interface BrowserWorkspaceGuestHostProps {
  /** The browser of the chat on screen. */
  currentWorkspace: BrowserWorkspaceStateSnapshot | null;
  /** False while the panels of chats are out of sight. */
  foregroundEnabled?: boolean;
  /** The application's content. */
  children: ReactNode;
}

/**
 * Keeps the pages of all browser tabs alive, out of sight, and lays the active one over the panel
 * that shows it. They never move in the document: that would load them anew.
 */
export function BrowserWorkspaceGuestHost({
  currentWorkspace,
  foregroundEnabled = true,
  children,
}: BrowserWorkspaceGuestHostProps) {
  const workspaces = useHeldWorkspaces(currentWorkspace);
  const [target, setTarget] = useState<ForegroundTarget | null>(null);
  const [place, setPlace] = useState<HTMLElement | null>(null);
  const shownTarget = foregroundEnabled ? target : null;
  const { area, sizes } = usePageArea(shownTarget);

  const host = useMemo<GuestHost>(
    () => ({
      registerForegroundTarget(next) {
        setTarget(next);
        return () =>
          setTarget((now) =>
            now?.element === next.element && now.workspaceId === next.workspaceId ? null : now,
          );
      },
    }),
    [],
  );

  useEffect(() => {
    if (!target?.onInteraction) return;
    return browserWorkspaces()?.onGuestInteraction(({ workspaceId }) => {
      if (workspaceId === target.workspaceId) target.onInteraction?.();
    });
  }, [target]);

  // Whoever comes to the panel's page by the keyboard comes to the page itself, once it is there.
  const element = shownTarget?.element;
  useEffect(() => {
    if (!element || !place) return;
    const enter = () => place.querySelector<HTMLElement>('.is-active:not(.is-background)')?.focus();
    if (document.activeElement === element) enter();
    element.addEventListener('focus', enter);
    return () => element.removeEventListener('focus', enter);
  });
  const leave = (event: KeyboardEvent) => {
    if (event.key !== 'F6') return;
    event.preventDefault();
    target?.onLeave?.();
  };

  // For a moment, a page that goes along with its chat is in two of them.
  const onScreen = workspaces.filter((each) => each.workspaceId === currentWorkspace?.workspaceId);
  const places = new Map(
    [...workspaces, ...onScreen].flatMap(({ workspaceId, tabs }) =>
      tabs.map(({ tabId }) => [tabId, workspaceId] as const),
    ),
  );

  return (
    <GuestHostContext value={host}>
      {children}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it hears what its pages let through */}
      <div
        ref={setPlace}
        className="browser-workspace__background-host"
        data-close-tab-scope="side-panel"
        onKeyDown={leave}
      />
      {workspaces.flatMap(({ workspaceId, partition, visible, tabs, activeTabId }) => {
        const isForeground = visible && shownTarget?.workspaceId === workspaceId;
        const bounds = isForeground && area?.workspaceId === workspaceId ? area.bounds : null;
        const ownTabs = tabs.filter(({ tabId }) => places.get(tabId) === workspaceId);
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
              isPageThere(tab) &&
              !tab.loadErrorMessage
            }
            isLoading={tab.isLoading}
            mountTarget={place}
            foregroundBounds={bounds}
            backgroundViewport={sizes[workspaceId] ?? DEFAULT_SIZE}
            onInteraction={isForeground ? target?.onInteraction : undefined}
          />
        ));
      })}
    </GuestHostContext>
  );
}
