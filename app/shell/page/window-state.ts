import type { PageSizes } from '../page-messages';
import type { PageConnection } from './connection';

declare global {
  interface Screen {
    availLeft: number;
    availTop: number;
  }
}

/** Reports to the main process when the window's size, position, focus or visibility may have changed. */
export function reportWindowChangesToMainProcess(connection: PageConnection): void {
  const reportSizes = () => {
    if (window.innerWidth === 0 || window.outerWidth === 0) {
      // Tries again soon, because a new page has no size at first, and no event reports when it gets one.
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
  // Browsers have no event for moving a window, so this reports the window's position whenever the mouse enters the
  // page.
  document.addEventListener('mouseenter', reportSizes);
  document.addEventListener('visibilitychange', () => {
    connection.notify({ name: 'visibility', isVisible: document.visibilityState === 'visible' });
  });
  window.addEventListener('focus', () => {
    reportFocus();
    reportSizes();
  });
  // This event also occurs when the focus moves to an embedded frame. A moment later, `document.hasFocus()` shows
  // whether the window still has the focus.
  window.addEventListener('blur', () => setTimeout(reportFocus, 50));
}

/** Replaces the page's favicon, because the desktop shows the favicon as the window's icon. */
export function setWindowIcon(iconUrl: string): void {
  document.addEventListener('DOMContentLoaded', () => {
    for (const link of document.querySelectorAll('link[rel~="icon"]')) link.remove();
    const link = document.createElement('link');
    link.rel = 'icon';
    link.href = iconUrl;
    document.head.append(link);
  });
}
