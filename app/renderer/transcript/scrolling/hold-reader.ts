import { createContext } from 'react';
import { prefersReducedMotion } from '../../kit';
import type { ChatViewport } from './chat-viewport';
import { sightOf } from './sight-of';

/**
 * Lets something take another height at once, which stands where the user may be reading. Where what stands
 * above makes room for it, it can take some time for that.
 */
export type HoldReader = (place: Element, change: () => void, unfoldsFor?: number) => void;

function unfold(place: Element, change: () => void, duration: number): void {
  const from = place.getBoundingClientRect().height;
  change();
  const to = place.getBoundingClientRect().height;
  if (to <= from || prefersReducedMotion()) return;
  const frames = [from, to].map((height) => ({ height: `${height}px`, overflowY: 'clip' }));
  place.animate(frames, { duration, easing: 'ease-out' });
}

export const HoldReaderContext = createContext<HoldReader>((_place, change) => change());

/**
 * What stands above stays where it is; of what begins above the edge, what stands below does. Whoever is at the
 * end stays there.
 */
export const holdReaderOf =
  (viewport: ChatViewport): HoldReader =>
  (place, change, unfoldsFor = 0) => {
    const scroller = place.closest<HTMLElement>('.chat-thread-scroll');
    if (!scroller || viewport.isMoving) return change();
    if (viewport.following.getSnapshot()) {
      return unfoldsFor > 0 ? unfold(place, change, unfoldsFor) : change();
    }
    const before = place.getBoundingClientRect();
    change();
    const grown = place.getBoundingClientRect().height - before.height;
    if (before.top < sightOf(scroller).top) viewport.scrollBy(grown);
  };
