import { createContext } from 'react';
import { prefersReducedMotion } from '../../kit';
import type { ChatViewport } from './chat-viewport';
import { getVisibleExtent } from './visible-extent';

/**
 * Applies a change to an element's height without moving the text that the user is reading. During auto-scrolling, the
 * change can be animated for `animationMs`.
 */
export type KeepReadingPosition = (
  element: Element,
  change: () => void,
  animationMs?: number,
) => void;

/** Must match the CSS variable `--ease-out-strong`. */
const EASING = 'cubic-bezier(0.23, 1, 0.32, 1)';

/** Animates an element that has just become higher, beginning with its former height. */
export function animateGrowth(formerHeight: number, element: Element, duration: number): void {
  const { height: newHeight } = element.getBoundingClientRect();
  if (newHeight <= formerHeight || prefersReducedMotion()) return;
  const frames = [formerHeight, newHeight].map((height) => ({
    height: `${height}px`,
    overflowY: 'clip',
  }));
  element.animate(frames, { duration, easing: EASING });
}

function changeWithAnimation(element: Element, change: () => void, duration: number): void {
  const { height } = element.getBoundingClientRect();
  change();
  animateGrowth(height, element, duration);
}

export const KeepReadingPositionContext = createContext<KeepReadingPosition>((_place, change) =>
  change(),
);

export const createKeepReadingPosition =
  (viewport: ChatViewport): KeepReadingPosition =>
  (element, change, animationMs = 0) => {
    const scroller = element.closest<HTMLElement>('.chat-thread-scroll');
    if (!scroller || viewport.isMoving) return change();
    if (viewport.following.getSnapshot()) {
      return animationMs > 0 ? changeWithAnimation(element, change, animationMs) : change();
    }
    const boundsBefore = element.getBoundingClientRect();
    change();
    const heightDifference = element.getBoundingClientRect().height - boundsBefore.height;
    if (boundsBefore.top < getVisibleExtent(scroller).top) viewport.scrollBy(heightDifference);
  };
