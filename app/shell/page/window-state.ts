import type { PageSizes } from '../page-frames';
import type { PageConnection } from './connection';

declare global {
  interface Screen {
    availLeft: number;
    availTop: number;
  }
}

/** Tells the main process when the window may have changed its size, place or focus. */
export function reportWindow(connection: PageConnection): void {
  const reportSizes = () => {
    if (window.innerWidth === 0 || window.outerWidth === 0) {
      // Not in its window yet, and nothing tells when it is.
      setTimeout(reportSizes, 50);
      return;
    }
    const sizes: PageSizes = {
      width: window.innerWidth,
      height: window.innerHeight,
      screen: {
        x: screen.availLeft,
        y: screen.availTop,
        width: screen.availWidth,
        height: screen.availHeight,
      },
    };
    connection.notify({ name: 'sizes', sizes });
  };

  // A new document takes the focus over from the last one a little later, and says nothing before.
  let wasFocused = document.hasFocus();
  if (wasFocused) connection.notify({ name: 'focus', isFocused: true });
  const reportFocus = () => {
    const isFocused = document.hasFocus();
    if (isFocused === wasFocused) return;
    wasFocused = isFocused;
    connection.notify({ name: 'focus', isFocused });
  };

  reportSizes();
  window.addEventListener('resize', reportSizes);
  // A move raises nothing, but the pointer comes back into the page after it.
  document.addEventListener('mouseenter', reportSizes);
  document.addEventListener('visibilitychange', () => {
    connection.notify({ name: 'visibility', isVisible: document.visibilityState === 'visible' });
  });
  window.addEventListener('focus', () => {
    reportFocus();
    reportSizes();
  });
  // A frame inside the page may have taken the focus: then the window still has it.
  window.addEventListener('blur', () => setTimeout(reportFocus, 50));
}

/** The desktop shows a page's icon for its window; this window has its own. */
export function showIcon(address: string): void {
  document.addEventListener('DOMContentLoaded', () => {
    for (const link of document.querySelectorAll('link[rel~="icon"]')) link.remove();
    const link = document.createElement('link');
    link.rel = 'icon';
    link.href = address;
    document.head.append(link);
  });
}
