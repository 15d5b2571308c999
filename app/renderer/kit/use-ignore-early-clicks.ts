import {
  type KeyboardEvent as ReactKeyboardEvent,
  type MouseEvent as ReactMouseEvent,
  type RefObject,
  useEffect,
  useRef,
  useState,
} from 'react';
import { ignoreDoublePressOutside } from './ignore-second-press';

const READING_MS = 800;

/** Calls `onChange` when an element becomes visible or hidden. */
function watchVisibility(element: Element, onChange: (isInSight: boolean) => void): () => void {
  if (typeof IntersectionObserver === 'undefined') {
    onChange(true);
    return () => {};
  }
  const observer = new IntersectionObserver((changes) =>
    onChange(changes.at(-1)?.isIntersecting ?? false),
  );
  observer.observe(element);
  return () => observer.disconnect();
}

/**
 * Ignores clicks and keys on a question that has just appeared, because the user can't have read it yet. A new question
 * starts this delay again.
 */
export function useIgnoreEarlyClicks(card: RefObject<Element | null>, question: string) {
  const [readQuestion, setReadQuestion] = useState<string | null>(null);
  const isUnread = readQuestion !== question;
  /** Whether the current click or key press began during the delay. */
  const isEarly = useRef(false);
  useEffect(() => {
    if (!card.current) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const unwatch = watchVisibility(card.current, (isInSight) => {
      clearTimeout(timer);
      if (isInSight) timer = setTimeout(() => setReadQuestion(question), READING_MS);
      else setReadQuestion(null);
    });
    return () => {
      clearTimeout(timer);
      unwatch();
    };
  }, [card, question]);

  return {
    isUnread,
    /** Event handlers for the card that contains the question. They also ignore a click that began during the delay. */
    guard: {
      onPointerDownCapture() {
        isEarly.current = isUnread;
      },
      onKeyDownCapture({ repeat }: ReactKeyboardEvent) {
        if (!repeat) isEarly.current = isUnread;
      },
      onClickCapture(event: ReactMouseEvent) {
        if (isUnread || isEarly.current) {
          event.preventDefault();
          event.stopPropagation();
        } else ignoreDoublePressOutside(event.currentTarget, event);
        isEarly.current = false;
      },
    },
  };
}
