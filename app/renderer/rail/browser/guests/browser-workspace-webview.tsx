import { useEffectEvent, useLayoutEffect, useRef } from 'react';
import { getBrowserWorkspacesApi } from '../../../services/platform/main-process';
import { GuestView } from './guest-view';
import type { Bounds, Size } from './use-page-area';

interface BrowserWorkspaceWebviewProps {
  workspaceId: string;
  tabId: string;
  partition: string;
  active: boolean;
  isLoading: boolean;
  mountTarget: HTMLElement | null;
  foregroundBounds: Bounds | null;
  backgroundViewport: Size;
  onInteraction?: () => void;
}

/** Creates the tab's page outside React, because the page would reload if React moved or recreated its element. */
export function BrowserWorkspaceWebview({
  workspaceId,
  tabId,
  partition,
  active,
  isLoading,
  mountTarget,
  foregroundBounds,
  backgroundViewport,
  onInteraction,
}: BrowserWorkspaceWebviewProps) {
  const view = useRef<GuestView>(null);
  const interact = useEffectEvent(() => onInteraction?.());
  // An effect event, so that the effect doesn't recreate the page when its tab moves to another workspace.
  const getWorkspaceId = useEffectEvent(() => workspaceId);

  useLayoutEffect(() => {
    const workspaces = getBrowserWorkspacesApi();
    if (!workspaces || !mountTarget) return;
    const guest = { workspaceId: getWorkspaceId(), tabId, partition };
    const guestView = new GuestView(mountTarget, workspaces, guest, () => interact());
    view.current = guestView;
    return () => {
      view.current = null;
      guestView.end();
    };
  }, [mountTarget, tabId, partition]);

  useLayoutEffect(() => view.current?.setWorkspace(workspaceId), [workspaceId]);

  useLayoutEffect(() => {
    view.current?.present({
      isActive: active,
      isLoading,
      bounds: foregroundBounds,
      restingSize: backgroundViewport,
    });
  });
  return null;
}
