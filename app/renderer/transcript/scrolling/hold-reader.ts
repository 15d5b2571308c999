import { createContext } from 'react';
import type { ChatViewport } from './chat-viewport';
import { isAtEnd } from './scroll-rules';
import { sightOf } from './sight-of';

/** Lets something take another height at once, which stands where the user may be reading. */
export type HoldReader = (place: Element, change: () => void) => void;

export const HoldReaderContext = createContext<HoldReader>((_place, change) => change());

/** What stands above stays where it is; of what begins above the edge, what stands below does. */
export const holdReaderOf =
  (viewport: ChatViewport): HoldReader =>
  (place, change) => {
    const scroller = place.closest<HTMLElement>('.chat-thread-scroll');
    if (!scroller || viewport.isMoving) return change();
    const isFollowing = viewport.following.getSnapshot();
    const before = place.getBoundingClientRect();
    const isReadBelow = before.top < sightOf(scroller).top;
    if (isFollowing && !isReadBelow) viewport.rest();
    change();
    const grown = place.getBoundingClientRect().height - before.height;
    if (!isFollowing && isReadBelow) viewport.scrollBy(grown);
    if (isFollowing && !isReadBelow && isAtEnd(scroller)) viewport.reachBottom();
  };
