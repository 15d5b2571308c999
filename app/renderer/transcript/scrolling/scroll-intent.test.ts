/*
 * Runs `watchScrollIntent` with a real `ChatViewport` on a bare element, and checks that a late
 * scroll event can't turn auto-scrolling on again. Animation frames are collected and run by hand,
 * so the test decides when the protection ends.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { ChatViewport } from './chat-viewport';
import { watchScrollIntent } from './scroll-intent';

afterEach(() => vi.unstubAllGlobals());

it('stops following the end if the user scrolls up while the transcript is still scrolling there', () => {
  const frames: (() => void)[] = [];
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => frames.push(run));
  const memory = { read: () => null, store: () => {}, forget: () => {} };
  const viewport = new ChatViewport({
    memory,
    requestFrame: () => {},
    prefersReducedMotion: () => true,
  });
  viewport.showEmpty();
  const scroller = document.createElement('div');
  // Fixed sizes put the end of the transcript at a `scrollTop` of 1000 - 400 = 600.
  Object.defineProperties(scroller, {
    scrollHeight: { value: 1000 },
    clientHeight: { value: 400 },
  });
  const stop = watchScrollIntent(scroller, viewport, () => {});
  const scrollTo = (top: number) => {
    scroller.scrollTop = top;
    scroller.dispatchEvent(new Event('scroll'));
  };
  const isFollowing = () => viewport.following.getSnapshot();

  scroller.dispatchEvent(new WheelEvent('wheel', { deltaY: -100 }));
  // This arrives at the end, but before the frame has run, so it is ignored.
  scrollTo(600);
  expect(isFollowing()).toBe(false);
  for (const run of frames) run();
  // Moves away first, because only a downward movement to the end resumes following; from 600 to
  // 600 would be no movement.
  scrollTo(500);
  scrollTo(600);
  expect(isFollowing()).toBe(true);
  stop();
});
