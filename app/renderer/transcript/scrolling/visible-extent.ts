import type { Extent } from './scroll-rules';

const pixels = (length: string) => Number.parseFloat(length) || 0;

/** Returns the visible part of a scroll container, without the areas that are covered by elements at its ends. */
export function getVisibleExtent(scroller: HTMLElement): Extent {
  const { top, bottom } = scroller.getBoundingClientRect();
  const { scrollPaddingTop, scrollPaddingBottom } = getComputedStyle(scroller);
  return { top: top + pixels(scrollPaddingTop), bottom: bottom - pixels(scrollPaddingBottom) };
}
