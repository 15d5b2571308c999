/*
 * Animates the rows of the sidebar when their order changes or a chat is removed. After each
 * change of `order`, the hook computes where each row belongs, compares that with the positions of
 * the previous run, and lets the rendered rows glide from their old place to the new one. Removal
 * works on a clone that is appended to the scroller, so it doesn't depend on how long the real row
 * stays in the list.
 */
import { useLayoutEffect, useRef } from 'react';
import { prefersReducedMotion } from '../../kit';
import { ROW_HEIGHT } from './virtualized-rows';

const GLIDE: KeyframeAnimationOptions = {
  duration: 220,
  easing: 'cubic-bezier(0.22, 1, 0.36, 1)',
};
const GHOST_MS = 260;

/** The IDs of the rows in each list, from top to bottom. The keys are the names of the lists. */
export type ChatIdsByList = Readonly<Record<string, readonly string[]>>;

const getRows = (scroller: HTMLElement) =>
  scroller.querySelectorAll<HTMLElement>('[data-rows] > [data-conversation-id]');

/**
 * A positive distance means that the row has moved up: from 88 to 44 gives 44, so the animation
 * starts 44 pixels lower.
 */
export function getRowShifts(
  oldPositions: ReadonlyMap<string, number> | null,
  newPositions: ReadonlyMap<string, number>,
): Map<string, number> {
  const moves = new Map<string, number>();
  for (const [id, newTop] of newPositions) {
    const oldTop = oldPositions?.get(id);
    // A single row without an old position cancels all moves, including those already collected.
    if (oldTop === undefined) return new Map();
    const distance = oldTop - newTop;
    // Ignores shifts of less than half a pixel.
    if (Math.abs(distance) >= 0.5) moves.set(id, distance);
  }
  return moves;
}

/**
 * Computes the tops from the index instead of measuring rows, because only the rows near the
 * visible part are rendered. In a list at 100, index 2 gets 100 + 2 * 44 = 188.
 */
function getRowPositions(scroller: HTMLElement, order: ChatIdsByList): Map<string, number> {
  const tops = new Map<string, number>();
  for (const list of scroller.querySelectorAll<HTMLElement>('[data-rows]')) {
    const { offsetTop } = list;
    order[list.dataset.rows ?? '']?.forEach((id, index) => {
      tops.set(id, offsetTop + index * ROW_HEIGHT);
    });
  }
  return tops;
}

export function useConversationReorderAnimation(
  scroller: HTMLElement | null,
  order: ChatIdsByList,
) {
  const oldPositions = useRef<Map<string, number> | null>(null);
  useLayoutEffect(() => {
    if (!scroller) return;
    const newPositions = getRowPositions(scroller, order);
    const moves = getRowShifts(oldPositions.current, newPositions);
    // Stored before the early return, so that the next change is compared with this layout even if
    // nothing was animated.
    oldPositions.current = newPositions;
    if (moves.size === 0 || prefersReducedMotion()) return;
    for (const row of getRows(scroller)) {
      const distance = moves.get(row.dataset.conversationId ?? '');
      if (distance === undefined) continue;
      row.animate(
        [{ transform: `translateY(${distance}px)`, opacity: 0.96 }, { transform: 'none' }],
        GLIDE,
      );
    }
  }, [scroller, order]);
}

/** Fades out a copy of the removed row, while the rows below it move up. */
export function animateConversationRemoval(scroller: HTMLElement, conversationId: string): void {
  const row = [...getRows(scroller)].find((row) => row.dataset.conversationId === conversationId);
  if (!row?.parentElement) return;
  const ghost = row.cloneNode(true) as HTMLElement;
  delete ghost.dataset.conversationId;
  ghost.inert = true;
  ghost.ariaHidden = 'true';
  ghost.classList.add('is-leaving');
  // The clone leaves its list for the scroller, so the offset of the list is added to that of the
  // row.
  ghost.style.top = `${row.parentElement.offsetTop + row.offsetTop}px`;
  scroller.append(ghost);
  ghost.animate(
    { opacity: 0, transform: 'translateY(-6px) scale(0.985)' },
    { ...GLIDE, fill: 'forwards' },
  );
  // Runs after the fade of 220 ms has ended. Until then, `fill: 'forwards'` keeps the clone
  // invisible.
  setTimeout(() => ghost.remove(), GHOST_MS);
}
