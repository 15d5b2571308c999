import { GUEST_ELEMENT } from '../../shared/guest-element';

/** Returns whether the key belongs to an input method that is still composing text. */
export const isComposingText = (press: KeyboardEvent): boolean =>
  press.isComposing || press.keyCode === 229;

/**
 * Returns whether the key may be a shortcut of the browser. The page has to receive such keys, so that the page can
 * disable some of these shortcuts.
 */
const isBrowserShortcut = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  /^F\d/.test(key) || (key !== 'Enter' && (ctrlKey || metaKey || altKey));

const isForGuest = ({ target }: KeyboardEvent) =>
  target instanceof Element && target.localName.startsWith(GUEST_ELEMENT);

/**
 * Prevents the page from handling keys that are meant for an input method, such as Enter to accept a word or Escape to
 * cancel it.
 */
export function ignoreKeysDuringTextComposition(): void {
  let lastComposedAt = Number.NaN;
  const onKeyDown = (event: KeyboardEvent) => {
    if (isBrowserShortcut(event) || isForGuest(event)) return;
    if (isComposingText(event)) {
      if (event.isComposing) lastComposedAt = event.timeStamp;
      event.stopImmediatePropagation();
      return;
    }
    // Some input methods send the same Escape key press twice. The second one must be ignored, too.
    const isSecondEscape = event.key === 'Escape' && event.timeStamp === lastComposedAt;
    if (!isSecondEscape) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('keydown', onKeyDown, true);
}
