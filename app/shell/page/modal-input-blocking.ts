import { DIALOG_IN_FRONT } from '../page-messages';
import type { PageConnection } from './connection';

const INPUT_EVENTS = [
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
 * Blocks all input to the page while a dialog is open in front of its window. Reports clicks in the page to the main
 * process, which then brings the dialog to the front. The browser could block the input too, but wouldn't report
 * clicks.
 */
export function blockInputBehindDialog(connection: PageConnection): void {
  let isDialogOpen = false;
  connection.subscribe(DIALOG_IN_FRONT.name, (isInFront) => {
    isDialogOpen = isInFront === true;
  });
  const blockInput = (event: Event) => {
    if (!isDialogOpen) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type === 'pointerdown') connection.notify({ name: 'focus', isFocused: true });
  };
  for (const name of INPUT_EVENTS) window.addEventListener(name, blockInput, true);
}
