import { type MessageFromGuestElement, MODIFIERS, type PointerMessage } from '../guest-messages';

const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const;
const MIDDLE = 1;
/** The assumed height of a line in pixels, to convert wheel events that are measured in lines. */
const LINE_HEIGHT = 16;

export const getModifierBits = (event: MouseEvent | KeyboardEvent) =>
  (event.altKey ? MODIFIERS.alt : 0) |
  (event.ctrlKey ? MODIFIERS.control : 0) |
  (event.metaKey ? MODIFIERS.meta : 0) |
  (event.shiftKey ? MODIFIERS.shift : 0);

/** Forwards the mouse events on `guestPageView` to the guest page that is shown on it. */
export function forwardMouseEventsToGuestPage(
  guestPageView: HTMLElement,
  sendToGuestPage: (message: MessageFromGuestElement) => void,
): void {
  const forward = (event: MouseEvent, pointer: Partial<PointerMessage>) => {
    const { left, top } = guestPageView.getBoundingClientRect();
    sendToGuestPage({
      kind: 'pointer',
      pointer: {
        type: 'mouseMoved',
        x: event.clientX - left,
        y: event.clientY - top,
        button: 'none',
        buttons: event.buttons,
        clickCount: 0,
        modifiers: getModifierBits(event),
        deltaX: 0,
        deltaY: 0,
        ...pointer,
      },
    });
  };
  const forwardButton = (event: MouseEvent, type: 'mousePressed' | 'mouseReleased') => {
    // Prevents the default action, except when the middle mouse button is released: on Linux, this pastes text.
    if (type === 'mousePressed' || event.button !== MIDDLE) event.preventDefault();
    forward(event, { type, button: BUTTONS[event.button] ?? 'none', clickCount: event.detail });
  };

  // Makes the element receive mouse events even while the user drags outside of it.
  guestPageView.addEventListener('pointerdown', ({ pointerId }) =>
    guestPageView.setPointerCapture(pointerId),
  );
  guestPageView.addEventListener('mousedown', (event) => forwardButton(event, 'mousePressed'));
  guestPageView.addEventListener('mouseup', (event) => forwardButton(event, 'mouseReleased'));
  guestPageView.addEventListener('mousemove', (event) => {
    const { buttons } = event;
    const button = buttons & 1 ? 'left' : buttons & 4 ? 'middle' : buttons & 2 ? 'right' : 'none';
    forward(event, { button });
  });
  guestPageView.addEventListener('contextmenu', (event) => event.preventDefault());
  guestPageView.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault();
      const unit = [1, LINE_HEIGHT, guestPageView.clientHeight][event.deltaMode] ?? 1;
      forward(event, {
        type: 'mouseWheel',
        deltaX: event.deltaX * unit,
        deltaY: event.deltaY * unit,
      });
    },
    { passive: false },
  );
}
