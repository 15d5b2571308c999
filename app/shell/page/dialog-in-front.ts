import { DIALOG_IN_FRONT } from '../page-frames';
import type { PageConnection } from './connection';

const ACTS = [
  'pointerdown',
  'pointerup',
  'mousedown',
  'mouseup',
  'click',
  'auxclick',
  'dblclick',
  'contextmenu',
  'keydown',
  'keyup',
  'drop',
];

/**
 * While a dialog is in front of the window, nothing can be done in the page, and whoever tries is
 * led to the dialog. The browser could ignore all input itself, but would then not say either that
 * somebody has turned to this window.
 */
export function yieldToDialog(connection: PageConnection): void {
  let isYielding = false;
  connection.subscribe(DIALOG_IN_FRONT.name, (isInFront) => {
    isYielding = isInFront === true;
  });
  const refuse = (act: Event) => {
    if (!isYielding) return;
    act.preventDefault();
    act.stopImmediatePropagation();
    if (act.type === 'pointerdown') connection.notify({ name: 'focus', isFocused: true });
  };
  for (const act of ACTS) window.addEventListener(act, refuse, true);
}
