import { createContext } from 'react';
import type { ChatViewport } from './chat-viewport';
import { sightOf } from './sight-of';

/** Lets something take another height at once, which stands where the user may be reading. */
export type HoldReader = (place: Element, change: () => void) => void;

export const HoldReaderContext = createContext<HoldReader>((_place, change) => change());

/**
 * What stands above stays where it is; of what begins above the edge, what stands below does. Whoever is at the
 * end stays there.
 */
export const holdReaderOf =
  (viewport: ChatViewport): HoldReader =>
  (place, change) => {
    const scroller = place.closest<HTMLElement>('.chat-thread-scroll');
    if (!scroller || viewport.isMoving || viewport.following.getSnapshot()) return change();
    const before = place.getBoundingClientRect();
    change();
    const grown = place.getBoundingClientRect().height - before.height;
    if (before.top < sightOf(scroller).top) viewport.scrollBy(grown);
  };
