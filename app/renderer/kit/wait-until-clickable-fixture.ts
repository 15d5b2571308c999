import { waitFor } from '@testing-library/react';
import { expect } from 'vitest';

/**
 * Waits until the button of a question can be clicked. Questions ignore clicks for a moment after they have appeared.
 */
export const waitUntilClickable = (button: HTMLElement): Promise<void> =>
  waitFor(() => expect(button.getAttribute('aria-disabled')).toBeNull());
