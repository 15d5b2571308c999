/*
 * A scroll listener adds a class to the element and restarts a timer that removes it once no
 * scroll event has come for the delay.
 */
import { type RefObject, useEffect } from 'react';

const AFTER_SCROLLING_MS = 1000;

/** Marks an element with `is-scrolling` while it scrolls, which shows its scrollbar more clearly. */
export function useScrollingClass(
  ref: RefObject<HTMLElement | null>,
  delay = AFTER_SCROLLING_MS,
): void {
  useEffect(() => {
    const element = ref.current;
    // The element must be mounted by now, since filling the ref later doesn't run this effect
    // again.
    if (!element) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const onScroll = () => {
      element.classList.add('is-scrolling');
      clearTimeout(timer);
      timer = setTimeout(() => element.classList.remove('is-scrolling'), delay);
    };
    element.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      element.removeEventListener('scroll', onScroll);
      clearTimeout(timer);
    };
  }, [ref, delay]);
}
