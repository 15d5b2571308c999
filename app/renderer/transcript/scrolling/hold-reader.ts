import { createContext } from 'react';
import { prefersReducedMotion } from '../../kit';
import type { ChatViewport } from './chat-viewport';
import { sightOf } from './sight-of';

/**
 * Lets something take another height at once, which stands where the user may be reading. Where what stands
 * above makes room for it, it can take some time for that.
 */
export type HoldReader = (place: Element, change: () => void, unfoldsFor?: number) => void;

/** `--ease-out-strong`, by which steps fold away, too. */
const EASING = 'cubic-bezier(0.23, 1, 0.32, 1)';

/** Shows bit by bit how much higher than before something has just become. */
export function unfoldFrom(before: number, place: Element, duration: number): void {
  const { height: now } = place.getBoundingClientRect();
  if (now <= before || prefersReducedMotion()) return;
  const frames = [before, now].map((height) => ({ height: `${height}px`, overflowY: 'clip' }));
  place.animate(frames, { duration, easing: EASING });
}

function unfold(place: Element, change: () => void, duration: number): void {
  const { height } = place.getBoundingClientRect();
  change();
  unfoldFrom(height, place, duration);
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
