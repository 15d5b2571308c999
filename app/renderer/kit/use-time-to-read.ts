import {
  type KeyboardEvent as ReactKeyboardEvent,
  type MouseEvent as ReactMouseEvent,
  type RefObject,
  useEffect,
  useRef,
  useState,
} from 'react';
import { keepSecondPress } from './keep-second-press';

const READING_MS = 800;

/** Calls back whenever an element comes into sight, and when it is out of it. */
function watchSight(element: Element, onChange: (isInSight: boolean) => void): () => void {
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
 * A question that comes by itself takes no answer until somebody can have read it: a press before that was
 * meant for what stood in its place. Another question in the same card has a time of its own.
 */
export function useTimeToRead(card: RefObject<Element | null>, question: string) {
  const [read, setRead] = useState<string | null>(null);
  const isUnread = read !== question;
  const isEarly = useRef(false);
  useEffect(() => {
    if (!card.current) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const unwatch = watchSight(card.current, (isInSight) => {
      clearTimeout(timer);
      if (isInSight) timer = setTimeout(() => setRead(question), READING_MS);
      else setRead(null);
    });
    return () => {
      clearTimeout(timer);
      unwatch();
    };
  }, [card, question]);

  return {
    isUnread,
    /** For the card. What is pressed early counts neither when it is let go later. */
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
        } else keepSecondPress(event.currentTarget, event);
        isEarly.current = false;
      },
    },
  };
}
