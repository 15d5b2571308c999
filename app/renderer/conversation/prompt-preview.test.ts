/*
 * Checks through the hook how a prompt's first line stands in for a chat's title, when it
 * disappears and how it is shortened.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { rememberPromptPreview, usePromptPreview } from './prompt-preview';

// Only the session storage is emptied. The module's own map of previews outlives a test, so each
// test uses other chat ids.
afterEach(() => {
  cleanup();
  sessionStorage.clear();
});

it('names a chat after the first line of its first prompt until it has a title', () => {
  const { result, rerender } = renderHook(({ title }) => usePromptPreview('c1', title), {
    initialProps: { title: null as string | null },
  });
  // A blank prompt is ignored and doesn't take the place of the first prompt.
  act(() => rememberPromptPreview('c1', ' \n '));
  expect(result.current).toBeNull();
  act(() => {
    rememberPromptPreview('c1', '  Build it \r\nwith care');
    rememberPromptPreview('c1', 'And then');
  });
  expect(result.current).toBe('Build it');
  rerender({ title: 'Building' });
  expect(result.current).toBeNull();
  // The title's arrival erased the preview, so losing the title doesn't bring it back.
  rerender({ title: null });
  expect(result.current).toBeNull();
  expect(sessionStorage).toHaveLength(0);
});

it('a chat without a title shows the first line of the prompt, shortened to 160 characters', () => {
  rememberPromptPreview('c2', 'x'.repeat(161));
  rememberPromptPreview('c3', 'x'.repeat(160));
  const previews = ['c2', 'c3'].map((id) => renderHook(() => usePromptPreview(id, null)));
  expect(previews.map(({ result }) => result.current)).toEqual([
    `${'x'.repeat(160)}…`,
    'x'.repeat(160),
  ]);
});
