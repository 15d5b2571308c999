/*
 * Tests how `KeepMountedPage` recovers when the browser still reports a shown page as hidden. The
 * stubs decide what the browser reports and log the inline `display` whenever the layout is
 * measured.
 */
import { render } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { KeepMountedPage } from './persistent-page';

it.each([
  [true, []],
  [false, ['none']],
])(
  'KeepMountedPage recalculates the layout only if the browser still hides a page that is shown again (visible in the browser: %s)',
  async (inSight, expected) => {
    const layouts: string[] = [];
    Element.prototype.checkVisibility = () => inSight;
    vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockImplementation(function (
      this: HTMLElement,
    ) {
      layouts.push(this.style.display);
      return {} as DOMRect;
    });
    vi.useFakeTimers();
    const pageOf = (isShown: boolean) => (
      <KeepMountedPage isShown={isShown}>
        <main />
      </KeepMountedPage>
    );
    const { container, rerender } = render(pageOf(false));
    vi.runAllTimers();
    expect(layouts).toEqual([]);
    // Only the change of `isShown` to true starts the timer, and running the timers then skips the
    // wait of 250 ms.
    rerender(pageOf(true));
    vi.runAllTimers();
    expect(layouts).toEqual(expected);
    // The inline style must be empty again, or it would override the style sheet and keep the page
    // hidden.
    expect((container.firstElementChild as HTMLElement).style.display).toBe('');
    vi.useRealTimers();
    vi.restoreAllMocks();
  },
);
