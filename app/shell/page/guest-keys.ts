import { GUEST_ELEMENT } from '../../shared/guest-element';
import { letterOf } from './browser-keys';

const isWriting = /^[acvxyz]$/i;

/**
 * Pages of the web have their keys for themselves. In a view that the main process lays over the window's
 * page, the application's shortcuts go on working.
 */
export function isForGuest(event: KeyboardEvent): boolean {
  const { target, key, ctrlKey, metaKey, altKey } = event;
  if (!(target instanceof Element) || !target.localName.startsWith(GUEST_ELEMENT)) return false;
  const isShortcut =
    (ctrlKey || metaKey) && !altKey && [...key].length === 1 && !isWriting.test(letterOf(event));
  return target.localName === GUEST_ELEMENT || !isShortcut;
}
