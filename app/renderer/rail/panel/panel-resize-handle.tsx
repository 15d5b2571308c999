import type { KeyboardEvent, RefObject } from 'react';
import { usePanelResize } from '../../kit';
import { MIN_PANEL_WIDTH, maxPanelWidth } from '../state/rail-state';

export const PANEL_WIDTH_PROPERTY = '--right-rail-panel-width';
/** The number of pixels by which an arrow key resizes the panel. */
const KEY_STEP = 16;

/** The handle at the panel's left edge, with which the user resizes the panel. */
export function PanelResizeHandle({
  slot,
  width,
  onResize,
}: {
  slot: RefObject<HTMLElement | null>;
  width: number;
  onResize(width: number): void;
}) {
  /** Returns the panel's actual width. In a narrow window, it is smaller than the width that the user has chosen. */
  const shownWidth = () => slot.current?.offsetWidth;
  const { isResizing, onPointerDown } = usePanelResize({
    width,
    min: MIN_PANEL_WIDTH,
    max: maxPanelWidth(window.innerWidth),
    onResize,
    measureStartWidth: shownWidth,
    // Sets only a style property while the user drags the handle. React renders the panel once, at the end.
    onResizePreview: (newWidth) =>
      slot.current?.style.setProperty(PANEL_WIDTH_PROPERTY, `${newWidth}px`),
  });
  const resizeByKey = ({ key }: KeyboardEvent) => {
    const direction = { ArrowLeft: 1, ArrowRight: -1 }[key];
    if (direction) onResize((shownWidth() ?? width) + direction * KEY_STEP);
  };
  return (
    <button
      type="button"
      aria-label="Resize panel"
      title="Drag to resize"
      className="right-rail__grip"
      data-resizing={isResizing}
      onPointerDown={onPointerDown}
      onKeyDown={resizeByKey}
    />
  );
}
