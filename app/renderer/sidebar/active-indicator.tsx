import { useLayoutEffect, useRef } from 'react';

const HALF_HEIGHT = 8;
const ACTIVE_ROW = '[data-conversation-id] > .u-nav-row.is-active';
const SCROLLS = /auto|scroll|hidden/;

/** Where the row's middle is below the container's top; null while it is out of sight. */
export function activeRowOffset(container: HTMLElement): number | null {
  const row = container.querySelector<HTMLElement>(ACTIVE_ROW);
  const item = row?.parentElement;
  const list = item?.parentElement;
  if (!row || !list) return null;
  const height = row.offsetHeight;
  // Where it belongs: it may still be gliding there.
  const top = list.getBoundingClientRect().top + item.offsetTop;
  const bottom = top + height;
  const bounds = container.getBoundingClientRect();
  if (bottom <= bounds.top || top >= bounds.bottom) return null;
  for (
    let parent = row.parentElement;
    parent && parent !== container;
    parent = parent.parentElement
  ) {
    if (!SCROLLS.test(getComputedStyle(parent).overflowY)) continue;
    const inner = parent.getBoundingClientRect().top + parent.clientTop;
    if (bottom <= inner || top >= inner + parent.clientHeight) return null;
  }
  return top + height / 2 - bounds.top - HALF_HEIGHT;
}

/** A mark at the sidebar's edge that travels to the row of the open chat. */
export function SidebarActiveIndicator({
  conversationId,
  isHome,
}: {
  conversationId: string | null;
  isHome: boolean;
}) {
  const marker = useRef<HTMLSpanElement>(null);
  const lastOffset = useRef<number | null>(null);
  const isWanted = isHome && conversationId !== null;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another chat has another row
  useLayoutEffect(() => {
    const element = marker.current;
    const container = element?.parentElement;
    if (!element || !container) return;
    let frame = 0;
    const place = (isJump: boolean) => {
      const offset = isWanted ? activeRowOffset(container) : null;
      const before = lastOffset.current;
      lastOffset.current = offset;
      element.style.opacity = offset === null ? '0' : '1';
      if (offset === null) return;
      if (before !== null && Math.abs(before - offset) < 0.5) {
        lastOffset.current = before;
        return;
      }
      const jumps = isJump || before === null;
      element.style.transitionDuration = jumps ? '0ms' : '';
      element.style.transform = `translate3d(0, ${offset}px, 0)`;
      if (jumps) {
        frame = requestAnimationFrame(() => {
          element.style.transitionDuration = '';
        });
      }
    };
    // Scrolling brings rows onto the page, too: the marker goes with its row all the same.
    let isJumpAsked = false;
    const ask = (isJump: boolean) => {
      isJumpAsked ||= isJump;
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        const isJumping = isJumpAsked;
        isJumpAsked = false;
        place(isJumping);
      });
    };
    const glide = () => ask(false);
    const jump = () => ask(true);
    glide();
    const changes = new MutationObserver(glide);
    changes.observe(container, { subtree: true, childList: true, attributeFilter: ['class'] });
    container.addEventListener('scroll', jump, true);
    window.addEventListener('resize', jump);
    return () => {
      cancelAnimationFrame(frame);
      changes.disconnect();
      container.removeEventListener('scroll', jump, true);
      window.removeEventListener('resize', jump);
    };
  }, [isWanted, conversationId]);

  return <span ref={marker} aria-hidden="true" className="sidebar__marker" />;
}
