import { useEffectEvent, useLayoutEffect, useRef } from 'react';
import { browserWorkspaces } from '../../../services/platform/main-process';
import { GuestView } from './guest-view';
import type { Bounds, Size } from './use-page-area';

interface BrowserWorkspaceWebviewProps {
  workspaceId: string;
  tabId: string;
  partition: string;
  active: boolean;
  isLoading: boolean;
  /** Holds all guests; null until it is there. */
  mountTarget: HTMLElement | null;
  foregroundBounds: Bounds | null;
  backgroundViewport: Size;
  onInteraction?: () => void;
}

/** Renders nothing: the guest's element must stay where it is, whatever is drawn anew. */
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
  const place = useEffectEvent(() => workspaceId);

  useLayoutEffect(() => {
    const workspaces = browserWorkspaces();
    if (!workspaces || !mountTarget) return;
    const guest = { workspaceId: place(), tabId, partition };
    const made = new GuestView(mountTarget, workspaces, guest, () => interact());
    view.current = made;
    return () => {
      view.current = null;
      made.end();
    };
  }, [mountTarget, tabId, partition]);

  useLayoutEffect(() => view.current?.moveTo(workspaceId), [workspaceId]);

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
