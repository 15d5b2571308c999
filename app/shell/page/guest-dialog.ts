import type { PageDialog } from '../guest-messages';
import { isApplicationShortcut } from './guest-keys';

type Answer = (accept: boolean, text: string, silence: boolean) => void;

/**
 * Shows the dialogs that a guest page opens, including the one that asks the user to confirm leaving the page. The page
 * is blocked until the user answers.
 */
export class GuestDialog {
  readonly element = document.createElement('form');
  /** The element in the dialog that gets the keyboard focus first. */
  private first: HTMLElement | null = null;

  constructor(private readonly answer: Answer) {
    this.element.className = 'dialog';
    this.element.role = 'alertdialog';
    this.element.hidden = true;
  }

  open({ type, message, defaultText, isRepeated }: PageDialog): void {
    const { element } = this;
    const text = document.createElement('p');
    text.textContent = message;
    const field = document.createElement('input');
    field.value = defaultText;
    const silence = document.createElement('input');
    silence.type = 'checkbox';
    const silenceLabel = document.createElement('label');
    silenceLabel.append(silence, 'Don’t show more messages from this page');
    const closeWithAnswer = (accept: boolean) => {
      this.close();
      this.answer(accept, field.value, silence.checked);
    };
    const isLeaving = type === 'beforeunload';
    const accept = createButton(isLeaving ? 'Leave' : 'OK');
    // Makes Enter confirm the dialog, wherever the focus is in it.
    accept.type = 'submit';
    const cancel = createButton(isLeaving ? 'Stay' : 'Cancel', () => closeWithAnswer(false));
    const buttons = document.createElement('div');
    buttons.append(...(type === 'alert' ? [accept] : [cancel, accept]));

    element.ariaLabel = message;
    element.replaceChildren(
      text,
      ...(type === 'prompt' ? [field] : []),
      ...(isRepeated ? [silenceLabel] : []),
      buttons,
    );
    element.onsubmit = (event) => {
      event.preventDefault();
      closeWithAnswer(true);
    };
    element.onkeydown = (event) => {
      event.stopPropagation();
      // Prevents the browser from handling its own shortcuts, which could close or reload the window.
      if (isApplicationShortcut(event) || /^F\d+$/.test(event.key)) event.preventDefault();
      if (event.key === 'Escape') closeWithAnswer(false);
    };
    element.hidden = false;
    this.first = type === 'prompt' ? field : accept;
  }

  /** Moves the keyboard focus into the dialog, if one is open. */
  focus(): void {
    const { first } = this;
    if (!first || first.matches(':focus')) return;
    first.focus();
    if (first instanceof HTMLInputElement) first.select();
  }

  close(): void {
    this.first = null;
    this.element.hidden = true;
    this.element.replaceChildren();
  }
}

function createButton(label: string, onClick = () => {}): HTMLButtonElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.textContent = label;
  button.addEventListener('click', onClick);
  return button;
}
