import type { ClipboardEventHandler, Ref } from 'react';

/** What a prompt is written into: the editor, and the plain field until it has been loaded. */
export interface PromptField {
  focus(): void;
  /** What stands there now; whoever follows the text has it by then too. */
  read(): string;
  /** Puts another text in its place, which can be taken back. */
  write(text: string, caret?: 'start' | 'end'): void;
  /** Begins with another text, from which nothing leads back. */
  open(text: string): void;
}

export interface CaretPlace {
  /** Nothing selected, and before all text. */
  atStart: boolean;
  atEnd: boolean;
  /** In a list, a quotation, code or a heading, which keep the arrow keys to themselves. */
  isInBlock: boolean;
}

export interface PromptFieldProps {
  ref: Ref<PromptField>;
  defaultText: string;
  /** Soon after somebody has written, and at the latest when the text is read. */
  onChange(text: string): void;
  /** At once. */
  onBlankChange(isBlank: boolean): void;
  /** Takes a key by preventing what it would do. */
  onKeyDown(press: KeyboardEvent, caret: CaretPlace): void;
  /** Before the editor. */
  onPaste: ClipboardEventHandler;
  placeholder: string;
  title?: string;
  disabled: boolean;
  canSubmit: boolean;
  sendBlocked: boolean;
}
