import { addWindowListenerThatRunsLast } from './last-listener';

/**
 * Elements such as buttons, whose action may need the selected text. So a click on them must not clear the selection.
 */
const INTERACTIVE_ELEMENTS =
  'a, button, input, textarea, select, label, summary, [role], [tabindex]';

/**
 * Disables mouse functions that application windows usually don't have: zooming with Control and the wheel, keeping
 * text selected after a click elsewhere, and dragging links and images.
 */
export function disableBrowserGestures(): void {
  // Whether Control is pressed. Only then is the `wheel` listener needed, which would otherwise slow down scrolling.
  let isControlPressed = false;
  const preventZoom = (event: WheelEvent) => {
    if (event.ctrlKey) event.preventDefault();
  };
  const watchControlKey = ({ ctrlKey }: KeyboardEvent | PointerEvent) => {
    if (ctrlKey === isControlPressed) return;
    isControlPressed = ctrlKey;
    if (!isControlPressed) {
      window.removeEventListener('wheel', preventZoom);
      return;
    }
    window.addEventListener('wheel', preventZoom, { passive: false });
    // Requests a frame, because Chromium activates the new `wheel` listener only when it draws one.
    requestAnimationFrame(() => {});
  };
  for (const name of ['keydown', 'keyup', 'pointermove'] as const) {
    window.addEventListener(name, watchControlKey, { capture: true, passive: true });
  }

  // Clears the text selection when the user clicks an element with `user-select: none`, because Chromium doesn't.
  addWindowListenerThatRunsLast('mousedown', (event) => {
    const [target] = event.composedPath();
    const selection = document.getSelection();
    if (event.defaultPrevented || !(target instanceof Element) || selection?.isCollapsed) return;
    const isUnselectable = getComputedStyle(target).userSelect === 'none';
    if (isUnselectable && !target.closest(INTERACTIVE_ELEMENTS)) selection?.removeAllRanges();
  });

  // Prevents links and images from being dragged, unless the application has made them draggable.
  addWindowListenerThatRunsLast('dragstart', (event) => {
    const [target] = event.composedPath();
    const dragged = target instanceof Element && target.closest('a, img, [draggable="true"]');
    if (dragged && !dragged.matches('[draggable="true"]')) event.preventDefault();
  });
}
