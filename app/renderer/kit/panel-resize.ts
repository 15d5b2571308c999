import { type PointerEvent as ReactPointerEvent, useEffect, useRef, useState } from 'react';
import { useLatest } from './use-latest';

export type PanelResize = {
  width: number;
  min: number;
  max: number;
  /** Commits a width. */
  onResize: (width: number) => void;
  /** Where the panel stands; its grip is on the other side. */
  side?: 'left' | 'right';
  /** The width on screen, where it may differ from the committed one. */
  measureStartWidth?: () => number | undefined;
  /** Gets each width of the way; then only the last one is committed. */
  onResizePreview?: (width: number) => void;
};

/** Follows a press on the grip until it is released, with one width a frame. Answers what ends it. */
function startResize(press: PointerEvent, inputs: () => PanelResize, onEnd: () => void) {
  const { side = 'right', measureStartWidth, width, onResizePreview } = inputs();
  const startWidth = measureStartWidth?.() ?? width;
  const direction = side === 'left' ? 1 : -1;
  const isPreviewed = onResizePreview !== undefined;
  let x = press.clientX;
  let frame: number | null = null;
  let previewed: number | undefined;

  const update = () => {
    frame = null;
    const { min, max, onResize, onResizePreview: preview } = inputs();
    const wanted = Math.round(startWidth + direction * (x - press.clientX));
    const next = Math.min(max, Math.max(min, wanted));
    if (!isPreviewed) return onResize(next);
    previewed = next;
    preview?.(next);
  };
  const move = (event: PointerEvent) => {
    x = event.clientX;
    frame ??= requestAnimationFrame(update);
  };
  const end = () => {
    window.removeEventListener('pointermove', move);
    window.removeEventListener('pointerup', end);
    window.removeEventListener('pointercancel', end);
    if (frame !== null) {
      cancelAnimationFrame(frame);
      update();
    }
    if (previewed !== undefined) inputs().onResize(previewed);
    onEnd();
  };
  // What the pointer passes on its way neither lights up nor hears of it, and the grip's cursor stays.
  if (press.target instanceof Element) press.target.setPointerCapture?.(press.pointerId);
  window.addEventListener('pointermove', move);
  window.addEventListener('pointerup', end);
  window.addEventListener('pointercancel', end);
  return end;
}

/** Lets the user drag the edge of a panel. */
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
