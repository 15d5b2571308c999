import type { ClipboardEventHandler, Ref } from 'react';

/** The functions of a field in which a prompt is written: the rich editor, or the plain field until that has loaded. */
export interface PromptField {
  focus(): void;
  /** Returns the current text. Changes that weren't reported yet are passed to `onChange` first. */
  read(): string;
  /** Replaces the text. The user can undo this. */
  write(text: string, caret?: 'start' | 'end'): void;
  /** Replaces the text, and clears the undo history. */
  open(text: string): void;
}

export interface CaretPlace {
  /** Whether nothing is selected and the caret is before all text. */
  atStart: boolean;
  atEnd: boolean;
  /** Whether the caret is in a list, quotation, code block or heading, in which arrow keys only move the caret. */
  isInBlock: boolean;
}

export interface PromptFieldProps {
  ref: Ref<PromptField>;
  defaultText: string;
  /** Called with the new text after a short pause in typing, or earlier if something reads the text. */
  onChange(text: string): void;
  /** Called immediately when the text becomes blank or is no longer blank. */
  onBlankChange(isBlank: boolean): void;
  /** Called on each key press. To handle a key, prevent its default action. */
  onKeyDown(press: KeyboardEvent, caret: CaretPlace): void;
  /** Called before the editor handles the paste. */
  onPaste: ClipboardEventHandler;
  placeholder: string;
  title?: string;
  disabled: boolean;
  canSubmit: boolean;
  sendBlocked: boolean;
}
