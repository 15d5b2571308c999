/*
 * Decides whether a key belongs to a guest page. An element with exactly the guest tag name takes
 * each key, while one whose name only starts with it, like the overlay views, leaves application
 * shortcuts to the window.
 */
import { GUEST_ELEMENT } from '../../shared/guest-element';
import { getShortcutKey } from '../../shared/shortcut-key';

const EDITING_LETTERS = /^[ACVXYZ]$/;

export const isApplicationShortcut = (event: KeyboardEvent): boolean =>
  (event.ctrlKey || event.metaKey) &&
  !event.altKey &&
  [...event.key].length === 1 &&
  !EDITING_LETTERS.test(getShortcutKey(event));

export function isKeyHandledByGuestPage(event: KeyboardEvent): boolean {
  const { target } = event;
  if (!(target instanceof Element) || !target.localName.startsWith(GUEST_ELEMENT)) return false;
  return target.localName === GUEST_ELEMENT || !isApplicationShortcut(event);
}
