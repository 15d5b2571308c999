import { GUEST_ELEMENT } from '../../shared/guest-element';
import { letterOf } from './browser-keys';

const isWriting = /^[acvxyz]$/i;

/** A letter that does more than to write or edit. */
export const isShortcut = (event: KeyboardEvent): boolean =>
  (event.ctrlKey || event.metaKey) &&
  !event.altKey &&
  [...event.key].length === 1 &&
  !isWriting.test(letterOf(event));

/**
 * Pages of the web have their keys for themselves. In a view that the main process lays over the window's
 * page, the application's shortcuts go on working.
 */
export function isForGuest(event: KeyboardEvent): boolean {
  const { target } = event;
  if (!(target instanceof Element) || !target.localName.startsWith(GUEST_ELEMENT)) return false;
  return target.localName === GUEST_ELEMENT || !isShortcut(event);
}
