/*
 * Renders highlighted code against a fake worker, which answers with real tokens, and checks the
 * resulting elements. The tests share the worker and the cache of the highlighting module, so each
 * text that should start without colors must not have been highlighted by an earlier test.
 */
import { act, render, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import type { HighlightAnswer, HighlightRequest } from './highlight-worker';
import { HighlightedCode } from './highlighted-code';
import { tokenizeCode } from './highlighter';

vi.stubGlobal(
  'Worker',
  class {
    onmessage?: (event: { data: HighlightAnswer }) => void;
    isHanging = false;
    postMessage({ id, code, language }: HighlightRequest) {
      // After the text "hang", this instance answers nothing more, like a real worker stuck on one
      // text. Only a new instance responds again.
      this.isHanging ||= code === 'hang';
      if (this.isHanging) return;
      // The answer comes after `postMessage` has returned, as with a real worker, so the first
      // render has no colors yet.
      queueMicrotask(() => this.onmessage?.({ data: { id, words: tokenizeCode(code, language) } }));
    }
    terminate() {}
  },
);

const wordsOf = (container: HTMLElement, kind: string) =>
  [...container.querySelectorAll(`.code-word--${kind}`)].map((word) => word.textContent);

it('code appears immediately, and gets its colors a moment later', async () => {
  const { container, rerender } = render(<HighlightedCode code="let a = 1;" language="ts" />);
  expect(container.textContent).toBe('let a = 1;');
  expect(wordsOf(container, 'keyword')).toEqual([]);
  await waitFor(() => expect(wordsOf(container, 'keyword')).toEqual(['let']));

  rerender(<HighlightedCode code="npm test # now" language="bash" />);
  expect(container.textContent).toBe('npm test # now');
  await waitFor(() => expect(wordsOf(container, 'comment')).toEqual(['# now']));
  // The cache contains this code, so its colors appear immediately.
  rerender(<HighlightedCode code="let a = 1;" language="ts" />);
  // There is no `waitFor` here, because the colors must be present right after the rerender.
  expect(wordsOf(container, 'keyword')).toEqual(['let']);
});

it('very long code and code in an unknown language stay without colors', async () => {
  // Exceeds the 12,000 characters up to which code is highlighted, so its `let` must not become a
  // keyword.
  const long = `let a = '${'x'.repeat(20_000)}';`;
  const { container } = render(
    <>
      <HighlightedCode code={long} language="ts" />
      <HighlightedCode code="let b" language="klingon" />
      <HighlightedCode code="let c" />
      <HighlightedCode code="let d" language="ts" />
    </>,
  );
  // Four texts contain `let`, but only the last one is short enough and has a known language.
  await waitFor(() => expect(wordsOf(container, 'keyword')).toEqual(['let']));
  expect(container.textContent).toBe(`${long}let blet clet d`);
});

it('if highlighting one text takes too long, the next text still gets its colors', async () => {
  // Must come before rendering, so that the time limit of the request is set with the fake timer.
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  const { container } = render(
    <>
      <HighlightedCode code="hang" language="ts" />
      <HighlightedCode code="let e" language="ts" />
    </>,
  );
  // Passes the limit of 10,000 ms. The hanging worker is then replaced, and the second text is
  // sent to the new one.
  await act(() => vi.advanceTimersByTimeAsync(11_000));
  expect(wordsOf(container, 'keyword')).toEqual(['let']);
  vi.useRealTimers();
});
