import { createContext } from 'react';

/** Text that the user typed while a page was still loading, for the page's main text field. */
export interface TypeAheadText {
  /** The prompts that the user submitted with Enter, in this order. */
  sent: string[];
  /** The text that the user hasn't submitted with Enter yet. */
  rest: string;
}

/** Joins the prompts and the text after them, each as a paragraph of its own. */
export const joinTypeAheadText = ({ sent, rest }: TypeAheadText): string =>
  [...sent, rest].filter(Boolean).join('\n\n');

/** Passes what the user typed while a page was loading, and the keyboard focus, to the page's main text field. */
export const TypeAheadContext = createContext({
  /** Returns the text that was typed while the page was loading, if any. */
  read: (): TypeAheadText | null => null,
  /**
   * Returns 'here' if the loading page has the keyboard focus, and 'elsewhere' if the user has moved the focus away
   * from it.
   */
  keyboard: (): 'here' | 'elsewhere' | null => null,
  /** Registers the function that moves the focus to the page's main text field and inserts the text from `read`. */
  onReturn:
    (_resume: () => void): (() => void) =>
    () => {},
});
