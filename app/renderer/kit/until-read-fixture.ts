import { waitFor } from '@testing-library/react';
import { expect } from 'vitest';

/** A question that has just come takes no answer yet. */
export const untilRead = (answer: HTMLElement): Promise<void> =>
  waitFor(() => expect(answer.getAttribute('aria-disabled')).toBeNull());
