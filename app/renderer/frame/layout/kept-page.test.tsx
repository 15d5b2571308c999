/*
 * Tests the delayed check that `KeptPage` makes after it is shown, with a stubbed
 * `checkVisibility` and fake timers. Each measurement records the inline `display` at that moment.
 */
import { render } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { KeptPage } from './kept-page';

it.each([
  [true, []],
  [false, ['none']],
])(
  'is laid out anew only where the browser goes on hiding it (in sight: %s)',
  async (inSight, expected) => {
    const layouts: string[] = [];
    Element.prototype.checkVisibility = () => inSight;
    vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockImplementation(function (
      this: HTMLElement,
    ) {
      // The value `none` proves that the layout was forced while the page was taken out of it,
      // which is what makes the browser start over.
      layouts.push(this.style.display);
      return {} as DOMRect;
    });
    vi.useFakeTimers();
    const pageOf = (isShown: boolean) => (
      <KeptPage isShown={isShown}>
        <main />
      </KeptPage>
    );
    const { container, rerender } = render(pageOf(false));
    vi.runAllTimers();
    // A hidden page starts no timer, so nothing is measured yet.
    expect(layouts).toEqual([]);
    rerender(pageOf(true));
    vi.runAllTimers();
    expect(layouts).toEqual(expected);
    expect((container.firstElementChild as HTMLElement).style.display).toBe('');
    vi.useRealTimers();
    vi.restoreAllMocks();
  },
);
