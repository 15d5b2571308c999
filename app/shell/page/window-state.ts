import type { PageBounds } from '../page-frames';
import type { PageConnection } from './connection';

/** Tells the main process where the window is and whether it has the focus. */
export function reportWindow(connection: PageConnection): void {
  let lastBounds = '';
  const reportBounds = () => {
    const bounds: PageBounds = {
      x: window.screenX,
      y: window.screenY,
      width: window.innerWidth,
      height: window.innerHeight,
      frameWidth: window.outerWidth - window.innerWidth,
      frameHeight: window.outerHeight - window.innerHeight,
    };
    const text = JSON.stringify(bounds);
    if (text === lastBounds) return;
    lastBounds = text;
    connection.notify({ name: 'bounds', bounds });
  };

  let wasFocused: boolean | null = null;
  const reportFocus = () => {
    const isFocused = document.hasFocus();
    if (isFocused === wasFocused) return;
    wasFocused = isFocused;
    connection.notify({ name: 'focus', isFocused });
  };

  reportBounds();
  reportFocus();
  window.addEventListener('resize', reportBounds);
  // A move raises nothing, but the pointer comes back into the page after it.
  document.addEventListener('mouseenter', reportBounds);
  window.addEventListener('focus', () => {
    reportFocus();
    reportBounds();
  });
  // A frame inside the page may have taken the focus: then the window still has it.
  window.addEventListener('blur', () => setTimeout(reportFocus));
}
