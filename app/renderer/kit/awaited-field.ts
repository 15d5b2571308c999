import { createContext } from 'react';

/** What the user has written for a page that was not drawn yet. */
export interface AwaitedText {
  /** Followed by the key that sends it; empty where there was none. */
  sent: string;
  /** Written after that. */
  rest: string;
}

/** Gives it to the page's main text field, as it is drawn; null where the user has not begun. */
export const AwaitedField = createContext<() => AwaitedText | null>(() => null);
