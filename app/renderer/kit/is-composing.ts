import { GUEST_ELEMENT } from '../../shared/guest-element';

/** An input method is still choosing among words: its keys are its own. */
export const isComposing = (press: KeyboardEvent): boolean =>
  press.isComposing || press.keyCode === 229;

/** The shell has to hear these: it keeps the browser from acting on them. */
const isOfBrowser = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  /^F\d/.test(key) || (key !== 'Enter' && (ctrlKey || metaKey || altKey));

const isForGuest = ({ target }: KeyboardEvent) =>
  target instanceof Element && target.localName.startsWith(GUEST_ELEMENT);

/**
 * Lets nothing on the page hear the keys of an input method: Enter takes a word there, Escape leaves it, and
 * arrows walk through its words.
 *
 * Some complete what is written at any other key, and hand it on: the page hears that one press twice. Korean
 * is sent so by one Enter, as everywhere. Escape has done its work.
 */
export function leaveKeysToInputMethods(): void {
  let takenAt = Number.NaN;
  const keep = (press: KeyboardEvent) => {
    if (isOfBrowser(press) || isForGuest(press)) return;
    if (isComposing(press)) {
      if (press.isComposing) takenAt = press.timeStamp;
    } else {
      if (press.key !== 'Escape' || press.timeStamp !== takenAt) return;
      press.preventDefault();
    }
    press.stopImmediatePropagation();
  };
  window.addEventListener('keydown', keep, true);
}
