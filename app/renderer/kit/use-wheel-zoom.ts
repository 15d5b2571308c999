import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import {
  createClamp,
  getZoomAnchor,
  scrollToZoomAnchor,
  type ZoomAnchor,
  zoomFromWheel,
} from './zoom';

const STEP = 1.25;
const clamp = createClamp(0.25, 8);
const roundZoom = (zoom: number) => Number(clamp(zoom).toFixed(4));

/**
 * Lets the user zoom the scrollable content of an element, either with buttons or by turning the mouse wheel while
 * holding Control.
 */
export function useWheelZoom(resetKey: unknown, enabled = true) {
  const [viewport, viewportRef] = useState<HTMLElement | null>(null);
  const [zoom, setZoom] = useState(1);
  const anchor = useRef<ZoomAnchor>(null);

  function zoomTo(newZoom: number, point?: MouseEvent): void {
    const roundedZoom = roundZoom(newZoom);
    if (roundedZoom === zoom) return;
    anchor.current = viewport && getZoomAnchor(viewport, point);
    setZoom(roundedZoom);
  }
  function resetZoom(): void {
    anchor.current = null;
    setZoom(1);
    if (viewport) Object.assign(viewport, { scrollLeft: 0, scrollTop: 0 });
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: must run after each change of `zoom`
  useLayoutEffect(() => {
    if (viewport && anchor.current) scrollToZoomAnchor(viewport, anchor.current);
    anchor.current = null;
  }, [viewport, zoom]);

  const reset = useEffectEvent(resetZoom);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must run whenever something else is shown
  useEffect(() => reset(), [resetKey, viewport]);

  const onWheel = useEffectEvent((event: WheelEvent) => {
    if (!event.ctrlKey || !viewport) return;
    event.preventDefault();
    zoomTo(zoomFromWheel(zoom, event, viewport.clientHeight, clamp), event);
  });
  useEffect(() => {
    if (!enabled || !viewport) return;
    const listener = (event: WheelEvent) => onWheel(event);
    viewport.addEventListener('wheel', listener, { passive: false });
    return () => viewport.removeEventListener('wheel', listener);
  }, [enabled, viewport]);

  return {
    zoom,
    zoomIn: () => zoomTo(zoom * STEP),
    zoomOut: () => zoomTo(zoom / STEP),
    resetZoom,
    viewport,
    viewportRef,
  };
}
