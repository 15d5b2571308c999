import { useEffect, useLayoutEffect, useRef } from 'react';
import { useLatest } from '../../kit/use-latest';
import type { RowOrder } from './use-conversation-reorder-animation';

/** A chat that leaves one list is in the other by then. */
const SETTLED_MS = 50;

interface FocusedRow {
  element: Element;
  id: string;
  list: string;
  index: number;
}

/**
 * Whoever works by keyboard stays with their row when it moves or ends its renaming, and at its place
 * when the chat is gone.
 */
export function useRowFocus(scroller: HTMLElement | null, order: RowOrder): void {
  const latestOrder = useLatest(order);
  const focused = useRef<FocusedRow | null>(null);

  useEffect(() => {
    const forget = () => {
      focused.current = null;
    };
    const note = ({ target }: FocusEvent) => {
      forget();
      if (!(target instanceof Element) || !target.matches(':focus-visible')) return;
      const row = target.closest<HTMLElement>('[data-rows] > [data-conversation-id]');
      const { conversationId: id = '' } = row?.dataset ?? {};
      const { rows: list = '' } = row?.parentElement?.dataset ?? {};
      const index = latestOrder()[list]?.indexOf(id) ?? -1;
      if (index >= 0) focused.current = { element: target, id, list, index };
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
    const rowOf = (id = '') =>
      scroller.querySelector(`[data-rows] > [data-conversation-id="${CSS.escape(id)}"]`);
    const timer = setTimeout(() => {
      focused.current = null;
      if (document.activeElement !== document.body) return;
      const left = latestOrder()[lost.list] ?? [];
      // A row that is still in its list was only scrolled away.
      const next = left.includes(lost.id) ? lost.id : left[Math.min(lost.index, left.length - 1)];
      const control = lost.element.matches('.u-nav-row__main') ? 'main' : 'more';
      const row = rowOf(lost.id) ?? rowOf(next);
      row?.querySelector<HTMLElement>(`.u-nav-row__${control}`)?.focus();
    }, SETTLED_MS);
    return () => clearTimeout(timer);
  });
}
