import { listenLast } from './last-listener';

/** They may have something to do with what is marked. */
const CONTROLS = 'a, button, input, textarea, select, label, summary, [role], [tabindex]';

/** Holds back what a browser does with the pointer, and an application's window does not. */
export function guardGestures(): void {
  // Only while the key is down: a listener that may stop the wheel makes all scrolling wait for it.
  let mayZoom = false;
  const refuseZoom = (event: WheelEvent) => {
    if (event.ctrlKey) event.preventDefault();
  };
  const followControl = ({ ctrlKey }: KeyboardEvent | PointerEvent) => {
    if (ctrlKey === mayZoom) return;
    mayZoom = ctrlKey;
    if (!mayZoom) {
      window.removeEventListener('wheel', refuseZoom);
      return;
    }
    window.addEventListener('wheel', refuseZoom, { passive: false });
    // The browser heeds it from the next frame on, which a page at rest would not draw.
    requestAnimationFrame(() => {});
  };
  for (const name of ['keydown', 'keyup', 'pointermove'] as const) {
    window.addEventListener(name, followControl, { capture: true, passive: true });
  }

  // Where no text can be marked, the browser would leave what is marked elsewhere.
  listenLast('mousedown', (event) => {
    const [target] = event.composedPath();
    const selection = document.getSelection();
    // A mere caret stays: a field that the press has put it into needs it.
    if (event.defaultPrevented || !(target instanceof Element) || selection?.isCollapsed) return;
    const isSurface = getComputedStyle(target).userSelect === 'none';
    if (isSurface && !target.closest(CONTROLS)) selection?.removeAllRanges();
  });

  // Links and pictures are parts of the application, unless it says itself that they can be moved.
  listenLast('dragstart', (event) => {
    const [target] = event.composedPath();
    const carrier = target instanceof Element && target.closest('a, img, [draggable="true"]');
    if (carrier && !carrier.matches('[draggable="true"]')) event.preventDefault();
  });
}
