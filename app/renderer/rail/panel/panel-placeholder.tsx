/*
 * Draws the chat's row with an empty block as wide as the stored panel width, or with no block if
 * the panel is collapsed.
 */
import { type CSSProperties, type ReactNode, useSyncExternalStore } from 'react';
import { classNames } from '../../kit';
import type { SidePanelStore } from '../state/rail-owner';
import { PANEL_WIDTH_PROPERTY } from './panel-resize-handle';
import './chat-page-layout.css';
import './right-rail-panel.css';

/** Reserves the space of the side panel while its chat is still loading. */
export function ReserveSidePanelSpace({
  panelStore,
  children,
}: {
  panelStore: SidePanelStore;
  children: ReactNode;
}) {
  const { rail, isFullscreen } = useSyncExternalStore(panelStore.subscribe, panelStore.getView);
  const isOpen = !rail.allCollapsed;
  // A width of 480 becomes `480px` in a custom property. The cast is needed because
  // `CSSProperties` doesn't know that name.
  const width = { [PANEL_WIDTH_PROPERTY]: `${rail.panelWidth}px` } as CSSProperties;
  return (
    <div className={classNames('chat-page__row', isOpen && isFullscreen && 'is-panel-fullscreen')}>
      {children}
      {isOpen && <div className="right-rail__place" style={width} />}
    </div>
  );
}
