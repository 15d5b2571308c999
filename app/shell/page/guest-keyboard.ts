import type { ElementFrame } from '../guest-frames';
import { modifiersOf } from './guest-pointer';

/** What the key types, in the terms of the guest's browser. */
function textOf(event: KeyboardEvent): string {
  if (event.key === 'Enter') return '\r';
  const isCommand = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph');
  return [...event.key].length === 1 && !isCommand ? event.key : '';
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
    event.preventDefault();
    const { key, code, keyCode, location, repeat: isRepeat } = event;
    const isDown = event.type === 'keydown';
    const text = isDown ? textOf(event) : '';
    const modifiers = modifiersOf(event);
    send({
      kind: 'key',
      key: { isDown, key, code, keyCode, location, text, modifiers, isRepeat },
    });
  };

  return (event) => {
    if (event instanceof KeyboardEvent) {
      if (event.type !== 'keypress') forwardKey(event);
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
