import type { KeyboardEvent } from 'react';

/** Returns a key handler for a search field. Enter chooses the first result. */
export const chooseFirstOnEnter =
  <Found>([first]: readonly Found[], choose: (found: Found) => void) =>
  (press: KeyboardEvent<HTMLInputElement>) => {
    const isSearched = press.currentTarget.value.trim() !== '';
    if (press.key !== 'Enter' || !isSearched) return;
    // Prevents Enter from also pressing the button that gets the focus next.
    press.preventDefault();
    if (first !== undefined) choose(first);
  };
