import { GUEST_ELEMENT } from '../../shared/guest-element';
import { letterOf } from './browser-keys';

const EDITING_LETTERS = /^[acvxyz]$/i;

/** Returns whether a key with Control or Command is a shortcut that isn't for editing text. */
export const isShortcut = (event: KeyboardEvent): boolean =>
  (event.ctrlKey || event.metaKey) &&
  !event.altKey &&
  [...event.key].length === 1 &&
  !EDITING_LETTERS.test(letterOf(event));

/**
 * Returns whether a key press belongs to a guest page and not to the application. Web pages get all keys. In
 * overlay views of the main process, the application's shortcuts continue to work.
 */
export function isForGuest(event: KeyboardEvent): boolean {
  const { target } = event;
  if (!(target instanceof Element) || !target.localName.startsWith(GUEST_ELEMENT)) return false;
  return target.localName === GUEST_ELEMENT || !isShortcut(event);
}
