/*
 * Checks how the summary card opens and closes as writing starts and ends, and how its preview
 * text is derived from markdown.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { createPlainTextPreview } from './plain-text-preview';
import { SummaryCard } from './summary-card';

afterEach(cleanup);

it('expands a summary while it is being written, and collapses it afterwards', () => {
  const card = (isActive: boolean) => (
    <PlatformProvider>
      <SummaryCard content="# One *two*" isActive={isActive} />
    </PlatformProvider>
  );
  const { rerender } = render(card(true));
  expect(screen.getByRole('heading', { name: 'One two' })).toBeTruthy();
  // The same card is rendered again, so its state survives and the change of isActive is what
  // collapses it.
  rerender(card(false));
  expect(screen.queryByRole('heading')).toBeNull();
  // The words are counted in the raw markdown, not in the rendered heading.
  expect(screen.getByText('Summary · 3 words')).toBeTruthy();
  fireEvent.click(screen.getByRole('button', { name: 'Expand to view full' }));
  expect(screen.getByRole('heading')).toBeTruthy();
});

// In the last row, 799 characters are cut to 600, the trailing space goes, and three dots make
// 602.
it.each([
  ['```js\nlet a;\n```', 'code block'],
  ['## `a` ![b](c.png) [d](e)\n- *f*', 'a d f'],
  ['a '.repeat(400), `${'a '.repeat(300).trim()}...`],
])('shows %j without markdown in the preview', (content, preview) => {
  expect(createPlainTextPreview(content)).toBe(preview);
});
