import { type PointerEvent as ReactPointerEvent, useEffect, useRef, useState } from 'react';
import { useLatest } from './use-latest';

export type PanelResize = {
  width: number;
  min: number;
  max: number;
  /** Called with the panel's new width. */
  onResize: (width: number) => void;
  /** The side of the window on which the panel is. It is resized at its other edge. */
  side?: 'left' | 'right';
  measureStartWidth?: () => number | undefined;
  /**
   * Called with each width during the drag. If this function is set, `onResize` is only called with the final width.
   */
  onResizePreview?: (width: number) => void;
};

/**
 * Resizes the panel, at most once per frame, until the pointer is released. Returns a function that ends the resizing
 * early.
 */
function startResize(press: PointerEvent, inputs: () => PanelResize, onEnd: () => void) {
  const { side = 'right', measureStartWidth, width } = inputs();
  const startWidth = measureStartWidth?.() ?? width;
  const direction = side === 'left' ? 1 : -1;
  let pointerX = press.clientX;
  let frame: number | null = null;
  let previewedWidth: number | undefined;
  const resize = () => {
    frame = null;
    const { min, max, onResize, onResizePreview } = inputs();
    const requestedWidth = Math.round(startWidth + direction * (pointerX - press.clientX));
    const newWidth = Math.min(max, Math.max(min, requestedWidth));
    if (onResizePreview) {
      previewedWidth = newWidth;
      onResizePreview(newWidth);
    } else {
      onResize(newWidth);
    }
  };
  const onPointerMove = (event: PointerEvent) => {
    pointerX = event.clientX;
    frame ??= requestAnimationFrame(resize);
  };
  const end = () => {
    window.removeEventListener('pointermove', onPointerMove);
    window.removeEventListener('pointerup', end);
    window.removeEventListener('pointercancel', end);
    if (frame !== null) {
      cancelAnimationFrame(frame);
      resize();
    }
    if (previewedWidth !== undefined) inputs().onResize(previewedWidth);
    onEnd();
  };
  // Captures the pointer, so that the cursor stays the same and other elements don't react to the pointer.
  if (press.target instanceof Element) press.target.setPointerCapture?.(press.pointerId);
  window.addEventListener('pointermove', onPointerMove);
  window.addEventListener('pointerup', end);
  window.addEventListener('pointercancel', end);
  return end;
}

/** Lets the user resize a panel by dragging its edge. */
export function usePanelResize(inputs: PanelResize) {
  const latest = useLatest(inputs);
  const [isResizing, setIsResizing] = useState(false);
  const endDrag = useRef<() => void>(undefined);
  useEffect(() => () => endDrag.current?.(), []);

  return {
    isResizing,
    onPointerDown(event: ReactPointerEvent) {
      endDrag.current?.();
      setIsResizing(true);
      endDrag.current = startResize(event.nativeEvent, latest, () => {
        endDrag.current = undefined;
        setIsResizing(false);
      });
    },
  };
}
