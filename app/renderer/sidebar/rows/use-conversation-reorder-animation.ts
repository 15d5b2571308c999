import { useLayoutEffect, useRef } from 'react';
import { prefersReducedMotion } from '../../kit';
import { ROW_HEIGHT } from './windowed-rows';

const GLIDE: KeyframeAnimationOptions = {
  duration: 220,
  easing: 'cubic-bezier(0.22, 1, 0.36, 1)',
};
const GHOST_MS = 260;

/** The ids of a list's rows in their order, by the list's name. */
export type RowOrder = Readonly<Record<string, readonly string[]>>;

const rowsOf = (scroller: HTMLElement) =>
  scroller.querySelectorAll<HTMLElement>('[data-rows] > [data-conversation-id]');

/** How far each row has to travel; none where rows are new, as everything then has another place. */
export function rowMoves(
  before: ReadonlyMap<string, number> | null,
  after: ReadonlyMap<string, number>,
): Map<string, number> {
  if (!before || [...after.keys()].some((id) => !before.has(id))) return new Map();
  const moves = [...after].map(([id, top]): [string, number] => [
    id,
    (before.get(id) ?? top) - top,
  ]);
  return new Map(moves.filter(([, distance]) => Math.abs(distance) >= 0.5));
}

function measure(scroller: HTMLElement, order: RowOrder): Map<string, number> {
  const tops = new Map<string, number>();
  for (const list of scroller.querySelectorAll<HTMLElement>('[data-rows]')) {
    const { offsetTop } = list;
    order[list.dataset.rows ?? '']?.forEach((id, index) => {
      tops.set(id, offsetTop + index * ROW_HEIGHT);
    });
  }
  return tops;
}

/** Lets rows glide to their new places; `order` is another object only when it has changed. */
export function useConversationReorderAnimation(scroller: HTMLElement | null, order: RowOrder) {
  const before = useRef<Map<string, number> | null>(null);
  useLayoutEffect(() => {
    if (!scroller) return;
    const after = measure(scroller, order);
    const moves = rowMoves(before.current, after);
    before.current = after;
    if (moves.size === 0 || prefersReducedMotion()) return;
    for (const row of rowsOf(scroller)) {
      const distance = moves.get(row.dataset.conversationId ?? '');
      if (distance === undefined) continue;
      row.animate(
        [{ transform: `translateY(${distance}px)`, opacity: 0.96 }, { transform: 'none' }],
        GLIDE,
      );
    }
  }, [scroller, order]);
}

/** The row fades where it stood, while the others close up. */
export function animateConversationRemoval(scroller: HTMLElement, conversationId: string): void {
  const row = [...rowsOf(scroller)].find((row) => row.dataset.conversationId === conversationId);
  if (!row?.parentElement) return;
  const ghost = row.cloneNode(true) as HTMLElement;
  delete ghost.dataset.conversationId;
  ghost.inert = true;
  ghost.ariaHidden = 'true';
  ghost.classList.add('is-leaving');
  ghost.style.top = `${row.parentElement.offsetTop + row.offsetTop}px`;
  scroller.append(ghost);
  ghost.animate(
    { opacity: 0, transform: 'translateY(-6px) scale(0.985)' },
    { ...GLIDE, fill: 'forwards' },
  );
  setTimeout(() => ghost.remove(), GHOST_MS);
}
