import type { ElementFrame } from '../guest-frames';
import { modifiersOf } from './guest-pointer';

const isMac = navigator.platform.startsWith('Mac');

/** Whether a "keypress" may follow, which alone tells the text: a key that was mapped anew has no name. */
function mayType(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey } = event;
  if (key === 'Enter') return true;
  const isCommand = ctrlKey || metaKey || (altKey && !isMac);
  if (isCommand && !event.getModifierState('AltGraph')) return false;
  return [...key].length <= 1 || key === 'Unidentified';
}

const isPaste = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  key.toLowerCase() === 'v' && (ctrlKey || metaKey) && !altKey;

/** A key that an input method works on types nothing by itself. */
const isComposing = ({ isComposing, key, keyCode }: KeyboardEvent) =>
  isComposing || keyCode === 229 || key === 'Dead';

/** Everything that the guest's page hears and the window's must not. */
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

/** Brings what is typed into an invisible field to the guest; the answer takes the field's events. */
export function forwardTyping(
  field: HTMLTextAreaElement,
  send: (frame: ElementFrame) => void,
): (event: Event) => void {
  const insert = (text: string) => {
    field.value = '';
    if (text) send({ kind: 'insert', text });
  };
  const forwardKey = (event: KeyboardEvent) => {
    // Pasting needs the field's own event, which alone may read the clipboard.
    if (isComposing(event) || isPaste(event)) return;
    const { key, code, keyCode, location, repeat: isRepeat } = event;
    const modifiers = modifiersOf(event);
    if (event.type === 'keypress') {
      event.preventDefault();
      const text = String.fromCodePoint(event.charCode);
      send({ kind: 'character', character: { key, code, text, modifiers } });
      return;
    }
    if (!mayType(event)) event.preventDefault();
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
      // An emoji panel or dictation types without keys.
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
