import { createContext } from 'react';

/** Text that the user typed while a page was still loading, for the page's main text field. */
export interface EarlyText {
  /** The prompts that the user submitted with Enter, in this order. */
  sent: string[];
  /** The text typed after the last Enter. */
  rest: string;
}

/** Lets a page's main text field take over what the user typed while the page was loading, and the keyboard focus. */
export const EarlyInputContext = createContext({
  /** Returns the text that was typed while the page was loading, or null if there is none. */
  read: (): EarlyText | null => null,
  /**
   * Returns whether the keyboard focus is in the loading page or elsewhere. Null if the user hasn't used the keyboard.
   */
  keyboard: (): 'here' | 'elsewhere' | null => null,
  /**
   * Registers a function that focuses the field. It is called if the user leaves and returns before another page
   * appears.
   */
  onReturn:
    (_focus: () => void): (() => void) =>
    () => {},
});
