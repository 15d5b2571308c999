import type { KeyboardEvent } from 'react';

/** For a search field: Enter chooses the first that was found. */
export const chooseFirst =
  <Found>([first]: readonly Found[], choose: (found: Found) => void) =>
  (press: KeyboardEvent<HTMLInputElement>) => {
    const isSearched = press.currentTarget.value.trim() !== '';
    if (press.key !== 'Enter' || !isSearched) return;
    // Or it would press the button that has the focus next.
    press.preventDefault();
    if (first !== undefined) choose(first);
  };
