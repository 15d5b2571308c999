import { waitFor } from '@testing-library/react';
import { expect } from 'vitest';

/** Waits until a question can be answered, which is only possible a moment after it has appeared. */
export const waitUntilClickable = (button: HTMLElement): Promise<void> =>
  waitFor(() => expect(button.getAttribute('aria-disabled')).toBeNull());
