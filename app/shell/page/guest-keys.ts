import { GUEST_ELEMENT } from '../../shared/guest-element';

const isWriting = /^[acvxyz]$/i;

/**
 * Pages of the web have their keys for themselves. In a view that the main process lays over the window's
 * page, the application's shortcuts go on working.
 */
export function isForGuest({ target, key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  if (!(target instanceof Element) || !target.localName.startsWith(GUEST_ELEMENT)) return false;
  const isShortcut =
    (ctrlKey || metaKey) && !altKey && [...key].length === 1 && !isWriting.test(key);
  return target.localName === GUEST_ELEMENT || !isShortcut;
}
