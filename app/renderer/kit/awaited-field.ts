import { createContext } from 'react';

/** What the user has written for a page that was not drawn yet. */
export interface AwaitedText {
  /** Followed by the key that sends it; empty where there was none. */
  sent: string;
  /** Written after that. */
  rest: string;
}

/** What the page's main text field asks as it is drawn. */
export const AwaitedField = createContext({
  /** Null where the user has not begun. */
  read: (): AwaitedText | null => null,
  /** Where the user has the keyboard meanwhile; null where nobody took it for the page. */
  keyboard: (): 'here' | 'elsewhere' | null => null,
  /** For a field whose user was on the way to another page, and is back with the keyboard. */
  onReturn:
    (_focus: () => void): (() => void) =>
    () => {},
});
