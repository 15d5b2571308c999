import type { Extent } from './scroll-rules';

const pixels = (length: string) => Number.parseFloat(length) || 0;

/** What of a scroller is in sight: its text goes on behind what stands over its ends. */
export function sightOf(scroller: HTMLElement): Extent {
  const { top, bottom } = scroller.getBoundingClientRect();
  const { scrollPaddingTop, scrollPaddingBottom } = getComputedStyle(scroller);
  return { top: top + pixels(scrollPaddingTop), bottom: bottom - pixels(scrollPaddingBottom) };
}
