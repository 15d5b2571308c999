/*
 * Positions a marker next to the open chat's row by measuring the row and writing styles directly
 * to the marker, without rendering again. Changes to the rows make it glide, while scrolling and
 * resizing make it jump so that it keeps up with the row. Both go through `scheduleMove`, which
 * allows one measurement per frame.
 */
import { useLayoutEffect, useRef } from 'react';

const HALF_MARKER_HEIGHT = 8;
const ACTIVE_ROW = '[data-conversation-id] > .u-nav-row.is-active';
const SCROLLING_OVERFLOW = /auto|scroll|hidden/;

/**
 * Returns the vertical position at which the marker is centered on the open chat's row. Returns null if this row isn't
 * visible.
 */
export function getActiveRowOffset(container: HTMLElement): number | null {
  const row = container.querySelector<HTMLElement>(ACTIVE_ROW);
  const item = row?.parentElement;
  // The item's `offsetTop` counts from its nearest positioned ancestor, so the calculation below
  // relies on this list being that ancestor.
  const list = item?.parentElement;
  if (!row || !list) return null;
  const height = row.offsetHeight;
  // `offsetTop` ignores animations, so this is the row's final position.
  const top = list.getBoundingClientRect().top + item.offsetTop;
  const bottom = top + height;
  const bounds = container.getBoundingClientRect();
  // A partly visible row still counts. With a container from 100 to 700, a row from 90 to 126
  // passes, but one that ends at exactly 100 doesn't.
  if (bottom <= bounds.top || top >= bounds.bottom) return null;

  let parent = row.parentElement;
  while (parent && parent !== container) {
    if (SCROLLING_OVERFLOW.test(getComputedStyle(parent).overflowY)) {
      const parentTop = parent.getBoundingClientRect().top + parent.clientTop;
      if (bottom <= parentTop || top >= parentTop + parent.clientHeight) return null;
    }
    parent = parent.parentElement;
  }
  // Converts to a position within the container. For a row at 240 with a height of 36 in a
  // container at 40, this is 240 + 18 - 40 - 8 = 210.
  return top + height / 2 - bounds.top - HALF_MARKER_HEIGHT;
}

/** A marker at the sidebar's edge that moves to the row of the open chat. */
export function SidebarActiveIndicator({
  conversationId,
  isHome,
}: {
  conversationId: string | null;
  isHome: boolean;
}) {
  const marker = useRef<HTMLSpanElement>(null);
  const lastOffset = useRef<number | null>(null);
  const isShown = isHome && conversationId !== null;

  // biome-ignore lint/correctness/useExhaustiveDependencies: must run again when another chat is opened
  useLayoutEffect(() => {
    const element = marker.current;
    const container = element?.parentElement;
    if (!element || !container) return;
    let frame = 0;
    const moveMarker = (isJump: boolean) => {
      const offset = isShown ? getActiveRowOffset(container) : null;
      const previousOffset = lastOffset.current;
      lastOffset.current = offset;
      element.style.opacity = offset === null ? '0' : '1';
      if (offset === null) return;
      // Keeps the old offset so that tiny shifts add up. After 100 and 100.3, a value of 100.6 is
      // compared with 100 and moves the marker.
      if (previousOffset !== null && Math.abs(previousOffset - offset) < 0.5) {
        lastOffset.current = previousOffset;
        return;
      }
      const jumps = isJump || previousOffset === null;
      element.style.transitionDuration = jumps ? '0ms' : '';
      element.style.transform = `translate3d(0, ${offset}px, 0)`;
      if (jumps) {
        frame = requestAnimationFrame(() => {
          element.style.transitionDuration = '';
        });
      }
    };
    let isJumpRequested = false;
    const scheduleMove = (isJump: boolean) => {
      // Requests within one frame are merged, and a jump wins over a glide.
      isJumpRequested ||= isJump;
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        const isJumping = isJumpRequested;
        isJumpRequested = false;
        moveMarker(isJumping);
      });
    };
    const glide = () => scheduleMove(false);
    const jump = () => scheduleMove(true);
    glide();
    const changes = new MutationObserver(glide);
    // The marker is inside the container too, but moving it changes only its `style`, so it
    // doesn't trigger this observer.
    changes.observe(container, { subtree: true, childList: true, attributeFilter: ['class'] });
    // Scroll events don't bubble, so capturing is needed to notice lists that scroll inside the
    // container.
    container.addEventListener('scroll', jump, true);
    window.addEventListener('resize', jump);
    return () => {
      cancelAnimationFrame(frame);
      changes.disconnect();
      container.removeEventListener('scroll', jump, true);
      window.removeEventListener('resize', jump);
    };
  }, [isShown, conversationId]);

  return <span ref={marker} aria-hidden="true" className="sidebar__marker" />;
}
