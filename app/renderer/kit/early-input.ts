import { createContext } from 'react';

/** Text that the user typed while a page was still loading, for the page's main text field. */
export interface TypeAheadText {
  /** The prompts that the user submitted with Enter, in this order. */
  sent: string[];
  /** The text typed after the last Enter. */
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
   * Returns whether the keyboard focus is in the loading page ('here') or elsewhere. Returns null if the user hasn't
   * used the keyboard.
   */
  keyboard: (): 'here' | 'elsewhere' | null => null,
  /**
   * Registers a function that focuses the page's main text field and inserts the text from `read`. The function is
   * called if the user returns to this page while it is still on screen.
   */
  onReturn:
    (_resume: () => void): (() => void) =>
    () => {},
});
