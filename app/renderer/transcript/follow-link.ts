import type { MouseEvent } from 'react';

const RIGHT_BUTTON = 2;

/** Goes where a clicked link leads; the window itself goes nowhere. The right button opens a menu. */
export function followLink(event: MouseEvent, follow: () => void): void {
  if (event.button === RIGHT_BUTTON) return;
  event.preventDefault();
  follow();
}
