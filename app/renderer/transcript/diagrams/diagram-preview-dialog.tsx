/*
 * Shows a diagram in a dialog, where buttons or the mouse wheel zoom it and dragging moves it. The
 * stage takes the scaled size, which gives the viewport its scroll area, and the picture inside
 * keeps its natural size and is scaled by a transform. A zoom by the user takes two steps:
 * `zoomTo` remembers an anchor, and an effect scrolls to it after the new size is rendered.
 * Panning changes the scroll position directly, without React state.
 */
import { Maximize, Minus, Plus, RotateCcw } from 'lucide-react';
import {
  type PointerEvent,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { Dialog, DialogContent, DialogTitle, IconButton } from '../../kit';
import {
  createClamp,
  fitZoom,
  getZoomAnchor,
  scrollToZoomAnchor,
  type ZoomAnchor,
  zoomFromWheel,
} from '../../kit/zoom';
import { DiagramPicture } from './diagram-picture';
import { parseDiagramSvg } from './diagram-svg';

const MIN_ZOOM = 0.1;
const MAX_ZOOM = 3;
const STEP = 0.25;

const clamp = createClamp(MIN_ZOOM, MAX_ZOOM);

/**
 * Manages the zoom and scroll position of a diagram. The diagram fits into the viewport until the user changes the
 * zoom.
 */
function useDiagramZoom(natural: { width: number; height: number }) {
  // Kept as state and not in a ref, because the effects below must run once the element exists.
  const [viewport, setViewport] = useState<HTMLElement | null>(null);
  const [zoom, setZoom] = useState(1);
  // While true, resizing the window fits the diagram again. Zooming or resetting turns this off.
  const [isFitted, setFitted] = useState(true);
  const anchor = useRef<ZoomAnchor>(null);

  const scrollToStart = () => {
    // Drops a waiting anchor, which would otherwise scroll the diagram away from the start after
    // the next render.
    anchor.current = null;
    if (viewport) Object.assign(viewport, { scrollLeft: 0, scrollTop: 0 });
  };
  function fitToScreen(): void {
    setFitted(true);
    if (viewport) setZoom(fitZoom(viewport, natural));
    scrollToStart();
  }
  function zoomTo(newZoom: number, point?: MouseEvent): void {
    // Comes before the early return, so that the diagram also stops being fitted if the zoom is
    // already at its limit.
    setFitted(false);
    // With an unchanged zoom, the effect that uses up the anchor wouldn't run, and the anchor
    // would stay behind.
    if (newZoom === zoom || !viewport) return;
    anchor.current = getZoomAnchor(viewport, point);
    setZoom(newZoom);
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: the effect must run after each change of the zoom
  useLayoutEffect(() => {
    // Must wait until the stage has its new size, as the scroll range depends on it. A layout
    // effect does this before the browser paints, so no jump is visible.
    if (viewport && anchor.current) scrollToZoomAnchor(viewport, anchor.current);
    anchor.current = null;
  }, [viewport, zoom]);

  const fitAgain = useEffectEvent(() => {
    if (isFitted) fitToScreen();
  });
  const onWheel = useEffectEvent((event: WheelEvent) => {
    // Without one of these keys, the wheel scrolls the viewport as usual.
    if (!viewport || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    // A large diagram may be fitted with a zoom below `MIN_ZOOM`. The usual limits would then make
    // the first turn of the wheel jump, for example from 0.05 up to 0.1, even when zooming out.
    const clampWheel = zoom < MIN_ZOOM ? createClamp(Number.EPSILON, MAX_ZOOM) : clamp;
    zoomTo(zoomFromWheel(zoom, event, viewport.clientHeight, clampWheel), event);
  });
  useLayoutEffect(() => {
    if (!viewport) return;
    fitAgain();
    const listeners = new AbortController();
    const { signal } = listeners;
    window.addEventListener('resize', () => fitAgain(), { signal });
    // Must not be passive, because `preventDefault` would then have no effect and the browser
    // would handle the wheel as well.
    viewport.addEventListener('wheel', (event) => onWheel(event), { passive: false, signal });
    return () => listeners.abort();
  }, [viewport]);

  return {
    zoom,
    setViewport,
    fitToScreen,
    // The step is added or subtracted, not multiplied. From 0.2, zooming out gives -0.05, which is
    // limited to 0.1.
    zoomOut: () => zoomTo(clamp(zoom - STEP)),
    zoomIn: () => zoomTo(clamp(zoom + STEP)),
    reset() {
      setFitted(false);
      setZoom(1);
      scrollToStart();
    },
  };
}

/** Returns event handlers that scroll an element when the user drags its content. */
function usePanning() {
  // The positions of the pointer and the scrolling when the button was pressed, or null if nothing
  // is being dragged.
  const start = useRef<{ x: number; y: number; left: number; top: number }>(null);
  const end = ({ currentTarget }: PointerEvent<HTMLElement>) => {
    start.current = null;
    delete currentTarget.dataset.panning;
  };
  return {
    onPointerDown({
      button,
      clientX: x,
      clientY: y,
      currentTarget,
      pointerId,
    }: PointerEvent<HTMLElement>) {
      if (button !== 0) return;
      start.current = { x, y, left: currentTarget.scrollLeft, top: currentTarget.scrollTop };
      // Lets the drag continue when the pointer leaves the viewport.
      currentTarget.setPointerCapture(pointerId);
      currentTarget.dataset.panning = 'true';
    },
    onPointerMove({ clientX, clientY, currentTarget }: PointerEvent<HTMLElement>) {
      if (!start.current) return;
      const { x, y, left, top } = start.current;
      // Calculated from the start of the drag and not from the previous event. With a scroll
      // position of 100, moving the pointer from 300 to 250 gives 100 + 300 - 250 = 150, so the
      // content follows the pointer to the left.
      currentTarget.scrollLeft = left + x - clientX;
      currentTarget.scrollTop = top + y - clientY;
    },
    // Doesn't release the captured pointer, because the browser does this automatically.
    onPointerUp: end,
    onPointerCancel: end,
  };
}

/** A dialog over the whole window in which a diagram can be zoomed and moved. */
export function DiagramPreviewDialog({ svg, onClose }: { svg: string; onClose: () => void }) {
  // If the SVG can't be parsed, the size is zero and the stage takes up no space.
  const natural = useMemo(() => parseDiagramSvg(svg) ?? { width: 0, height: 0 }, [svg]);
  const { zoom, setViewport, fitToScreen, zoomOut, zoomIn, reset } = useDiagramZoom(natural);
  const panning = usePanning();
  const { width, height } = natural;
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="diagram-preview" aria-describedby={undefined}>
        <DialogTitle>Diagram preview</DialogTitle>
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would be wrong here, as there are no form fields */}
        <div
          ref={setViewport}
          className="diagram-preview__viewport"
          role="group"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll the diagram
          tabIndex={0}
          aria-label="Diagram canvas. Drag to pan. Use Control or Command plus the mouse wheel to zoom."
          {...panning}
        >
          <div
            className="diagram-preview__stage"
            style={{ width: width * zoom, height: height * zoom }}
          >
            <DiagramPicture
              svg={svg}
              className="mermaid-diagram__dialog-canvas"
              style={{ width, height, transform: `scale(${zoom})` }}
            />
          </div>
        </div>
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would be wrong here, as there are no form fields */}
        <div className="diagram-preview__zoom" role="group" aria-label="Diagram zoom controls">
          <IconButton icon={Minus} title="Zoom out" disabled={zoom <= MIN_ZOOM} onClick={zoomOut} />
          <span className="tabular-figures" role="status">
            {Math.round(zoom * 100)}%
          </span>
          <IconButton icon={Plus} title="Zoom in" disabled={zoom >= MAX_ZOOM} onClick={zoomIn} />
          <IconButton icon={Maximize} title="Fit to screen" onClick={fitToScreen} />
          <IconButton
            icon={RotateCcw}
            title="Reset to 100%"
            disabled={zoom === 1}
            onClick={reset}
          />
        </div>
      </DialogContent>
    </Dialog>
  );
}
