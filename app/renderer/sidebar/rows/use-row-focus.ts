import { useEffect, useLayoutEffect, useRef } from 'react';
import { useLatest } from '../../kit/use-latest';
import type { RowOrder } from './use-conversation-reorder-animation';

/** A chat that leaves one list comes to the other a moment later: how often one looks for it. */
const LOOKS = 8;
const LOOK_MS = 40;

interface FocusedRow {
  element: Element;
  /** Empty for the button after the last row. */
  id: string;
  list: string;
  index: number;
}

function focusedRow(target: EventTarget | null, order: RowOrder): FocusedRow | null {
  if (!(target instanceof HTMLElement) || !target.matches(':focus-visible')) return null;
  const { more } = target.dataset;
  if (more) return { element: target, id: '', list: more, index: order[more]?.length ?? 0 };
  const row = target.closest<HTMLElement>('[data-rows] > [data-conversation-id]');
  const id = row?.dataset.conversationId;
  const list = row?.parentElement?.dataset.rows;
  if (!id || !list) return null;
  return { element: target, id, list, index: order[list]?.indexOf(id) ?? 0 };
}

/**
 * Whoever works by keyboard stays with their row when it moves or ends its renaming, and at its place
 * when it is gone.
 */
export function useRowFocus(scroller: HTMLElement | null, order: RowOrder): void {
  const latestOrder = useLatest(order);
  const focused = useRef<FocusedRow | null>(null);

  useEffect(() => {
    const note = ({ target }: FocusEvent) => {
      focused.current = focusedRow(target, latestOrder());
    };
    const forget = () => {
      focused.current = null;
    };
    document.addEventListener('focusin', note);
    document.addEventListener('pointerdown', forget, true);
    return () => {
      document.removeEventListener('focusin', note);
      document.removeEventListener('pointerdown', forget, true);
    };
  }, [latestOrder]);

  useLayoutEffect(() => {
    const lost = focused.current;
    if (!scroller || !lost || lost.element.isConnected) return;
    const control = lost.element.matches('.u-nav-row__main, [data-more]') ? 'main' : 'more';
    const focus = (id = '') => {
      const row = `[data-rows] > [data-conversation-id="${CSS.escape(id)}"]`;
      const next = scroller.querySelector<HTMLElement>(`${row} .u-nav-row__${control}`);
      if (document.activeElement === document.body) next?.focus();
      return next !== null;
    };
    let looks = 0;
    const timer = setInterval(() => {
      looks++;
      if (focus(lost.id)) return clearInterval(timer);
      if (looks < LOOKS) return;
      clearInterval(timer);
      focused.current = null;
      const left = latestOrder()[lost.list] ?? [];
      // A row that is still in its list was only scrolled away.
      if (!left.includes(lost.id)) focus(left[Math.min(lost.index, left.length - 1)]);
    }, LOOK_MS);
    return () => clearInterval(timer);
  });
}
