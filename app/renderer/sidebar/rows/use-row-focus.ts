import { useEffect, useLayoutEffect, useRef } from 'react';
import { useLatest } from '../../kit/use-latest';
import type { ChatIdsByList } from './use-conversation-reorder-animation';

/**
 * The maximum number of times to look for the focused chat's row after it has disappeared from its list. The chat may
 * have moved to another list, where its row appears a moment later.
 */
const MAX_ATTEMPTS = 8;
const ATTEMPT_INTERVAL_MS = 40;

interface FocusedRow {
  element: Element;
  /** The ID of the row's chat, or an empty text for the button that loads more chats. */
  id: string;
  list: string;
  index: number;
}

function findFocusedRow(target: EventTarget | null, order: ChatIdsByList): FocusedRow | null {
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
 * Keeps the focus on a row when the row moves to another list, or when the user has finished renaming it. If the row
 * was removed, focuses the next one.
 */
export function useKeepFocusOnMovedChatRow(
  scrollContainer: HTMLElement | null,
  chatIdsByList: ChatIdsByList,
): void {
  const latestOrder = useLatest(chatIdsByList);
  const focused = useRef<FocusedRow | null>(null);

  useEffect(() => {
    const rememberFocus = ({ target }: FocusEvent) => {
      focused.current = findFocusedRow(target, latestOrder());
    };
    const forgetFocus = () => {
      focused.current = null;
    };
    document.addEventListener('focusin', rememberFocus);
    document.addEventListener('pointerdown', forgetFocus, true);
    return () => {
      document.removeEventListener('focusin', rememberFocus);
      document.removeEventListener('pointerdown', forgetFocus, true);
    };
  }, [latestOrder]);

  useLayoutEffect(() => {
    const lastFocus = focused.current;
    if (!scrollContainer || !lastFocus || lastFocus.element.isConnected) return;
    const wasOnMenuButton = !lastFocus.element.matches('.u-nav-row__main, [data-more]');
    const control = wasOnMenuButton ? '.u-nav-row__more' : '.u-nav-row__main';
    /**
     * Focuses the row of this chat, or its menu button if the focus was on a menu button before. Returns false if the
     * row isn't rendered.
     */
    const focusRow = (id = '') => {
      const row = `[data-rows] > [data-conversation-id="${CSS.escape(id)}"]`;
      const nextControl = scrollContainer.querySelector<HTMLElement>(`${row} ${control}`);
      if (document.activeElement === document.body) nextControl?.focus();
      return nextControl !== null;
    };
    let attempts = 0;
    const timer = setInterval(() => {
      attempts++;
      if (focusRow(lastFocus.id)) return clearInterval(timer);
      if (attempts < MAX_ATTEMPTS) return;
      clearInterval(timer);
      focused.current = null;
      const remaining = latestOrder()[lastFocus.list] ?? [];
      // The row is still in the list, but scrolled out of view, so the focus doesn't have to move.
      if (remaining.includes(lastFocus.id)) return;
      const nextIndex = Math.min(lastFocus.index, remaining.length - 1);
      focusRow(remaining[nextIndex]);
    }, ATTEMPT_INTERVAL_MS);
    return () => clearInterval(timer);
  });
}
