import { createContext } from 'react';

/** Text that the user typed for a page before it appeared. */
export interface AwaitedText {
  /** The prompts that the user sent with Enter, in this order. */
  sent: string[];
  /** The text typed after the last Enter. */
  rest: string;
}

export const joinAwaitedText = ({ sent, rest }: AwaitedText): string =>
  [...sent, rest].filter(Boolean).join('\n\n');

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
