import { createContext } from 'react';

/** Text that the user typed while a page was still loading, for the page's main text field. */
export interface TypeAheadText {
  /** The prompts that the user submitted with Enter, in the order in which they were submitted. */
  submittedPrompts: string[];
  /** The text that the user hasn't submitted with Enter yet. */
  unsubmittedText: string;
}

export const joinTypeAheadText = ({ submittedPrompts, unsubmittedText }: TypeAheadText): string =>
  [...submittedPrompts, unsubmittedText].filter(Boolean).join('\n\n');

/**
 * When a page has loaded, focuses its main text field and inserts the text that the user has already typed. Also moves
 * the focus to this field when the user types elsewhere.
 */
export const TypeAheadContext = createContext({
  /** Returns the text that was typed while the page was loading, if any. */
  read: (): TypeAheadText | null => null,
  keyboard: (): 'here' | 'elsewhere' | null => null,
  onReturn:
    (_resume: () => void): (() => void) =>
    () => {},
  /**
   * Registers a function that shows the field at once. It is called if the field isn't shown when the user types, or
   * when `showAndFocusField` is called.
   */
  onTypingWithoutField:
    (_showField: () => void): (() => void) =>
    () => {},
  /** Shows and focuses the field. Adds the given text, which the user has already typed elsewhere. */
  showAndFocusField: (_typedText?: string) => {},
});
