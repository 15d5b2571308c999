import type { MouseEvent } from 'react';

const RIGHT_BUTTON = 2;

/**
 * Calls `openLink` when a link is clicked, and keeps the window itself from navigating. Ignores the right button, which
 * opens a menu.
 */
export function handleLinkClick(event: MouseEvent, openLink: () => void): void {
  if (event.button === RIGHT_BUTTON) return;
  event.preventDefault();
  openLink();
}
