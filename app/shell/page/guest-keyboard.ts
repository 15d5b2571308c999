import { getShortcutKey } from '../../shared/shortcut-key';
import type { MessageFromGuestElement } from '../guest-messages';
import { getModifierBits } from './guest-pointer';

const isMac = navigator.platform.startsWith('Mac');

/**
 * Returns whether a `keypress` event may follow this `keydown` event. If so, the entered text is taken from `keypress`,
 * because `keydown` may lack it for keys that the user has remapped.
 */
function mayEnterText(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey } = event;
  if (key === 'Enter') return true;
  const isCommand = ctrlKey || metaKey || (altKey && !isMac);
  if (isCommand && !event.getModifierState('AltGraph')) return false;
  return [...key].length <= 1 || key === 'Unidentified';
}

const isPaste = (event: KeyboardEvent) =>
  getShortcutKey(event) === 'V' && (event.ctrlKey || event.metaKey) && !event.altKey;

/** Returns whether an input method handles the key press. In this case, the key itself doesn't enter any text. */
const isComposing = ({ isComposing, key, keyCode }: KeyboardEvent) =>
  isComposing || keyCode === 229 || key === 'Dead';

/** The events that are forwarded to the focused guest page and hidden from the window's page. */
export const TYPING_EVENTS = [
  'keydown',
  'keypress',
  'keyup',
  'beforeinput',
  'input',
  'copy',
  'cut',
  'paste',
  'compositionstart',
  'compositionupdate',
  'compositionend',
];

/**
 * Forwards the user's keyboard input from an invisible text field to the guest page. Returns the function that handles
 * the field's events.
 */
export function createTypingForwarder(
  field: HTMLTextAreaElement,
  send: (message: MessageFromGuestElement) => void,
): (event: Event) => void {
  const insert = (text: string) => {
    field.value = '';
    if (text) send({ kind: 'insert', text });
  };
  const forwardKey = (event: KeyboardEvent) => {
    if (isComposing(event) || isPaste(event)) return;
    const { key, code, keyCode, location, repeat: isRepeat } = event;
    const modifiers = getModifierBits(event);
    if (event.type === 'keypress') {
      event.preventDefault();
      const text = String.fromCodePoint(event.charCode);
      send({ kind: 'character', character: { key, code, text, modifiers } });
      return;
    }
    if (!mayEnterText(event)) event.preventDefault();
    const isDown = event.type === 'keydown';
    send({ kind: 'key', key: { isDown, key, code, keyCode, location, modifiers, isRepeat } });
  };

  return (event) => {
    if (event instanceof KeyboardEvent) {
      forwardKey(event);
    } else if (event instanceof CompositionEvent) {
      if (event.type === 'compositionupdate') send({ kind: 'compose', text: event.data });
      if (event.type === 'compositionend') insert(event.data);
    } else if (event.type === 'input' && !(event as InputEvent).isComposing) {
      // Reads the text from the field, because emoji panels and dictation enter text without key events.
      insert(field.value);
    } else if (event instanceof ClipboardEvent) {
      event.preventDefault();
      const text = event.clipboardData?.getData('text/plain') ?? '';
      const html = event.clipboardData?.getData('text/html') ?? '';
      if (event.type === 'paste' && (text || html)) {
        send({ kind: 'paste', content: { text, html } });
      }
    }
  };
}
