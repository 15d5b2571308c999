import type { KeyboardEvent, RefObject } from 'react';
import { usePanelResize } from '../../kit';
import { MIN_PANEL_WIDTH, maxPanelWidth } from '../state/rail-state';

export const PANEL_WIDTH_PROPERTY = '--right-rail-panel-width';
/** One press of an arrow key on the panel's edge. */
const KEY_STEP = 16;

/** The edge of the panel, which the user drags. */
export function PanelGrip({
  slot,
  width,
  onResize,
}: {
  slot: RefObject<HTMLElement | null>;
  width: number;
  onResize(width: number): void;
}) {
  /** A narrow window shows less than the user has chosen. */
  const shownWidth = () => slot.current?.offsetWidth;
  const { isResizing, onPointerDown } = usePanelResize({
    width,
    min: MIN_PANEL_WIDTH,
    max: maxPanelWidth(window.innerWidth),
    onResize,
    measureStartWidth: shownWidth,
    // The page is drawn anew only once, at the end.
    onResizePreview: (next) => slot.current?.style.setProperty(PANEL_WIDTH_PROPERTY, `${next}px`),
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
