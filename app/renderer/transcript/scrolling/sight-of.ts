import type { Extent } from './scroll-rules';

/** What of a scroller is in sight: its text goes on behind what stands over its lower end. */
export function sightOf(scroller: HTMLElement): Extent {
  const { top, bottom } = scroller.getBoundingClientRect();
  const covered = Number.parseFloat(getComputedStyle(scroller).scrollPaddingBottom);
  return { top, bottom: bottom - (covered || 0) };
}
