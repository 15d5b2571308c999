import {
  type KeyboardEvent as ReactKeyboardEvent,
  type MouseEvent as ReactMouseEvent,
  type RefObject,
  useEffect,
  useRef,
  useState,
} from 'react';
import { ignoreRepeatedPressOnOtherElements } from './ignore-second-press';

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
 * Ignores clicks and keys for a moment after a question has appeared, because the user can't have read it yet. The same
 * happens when another question replaces it.
 */
export function useIgnoreEarlyClicks(card: RefObject<Element | null>, question: string) {
  const [readQuestion, setReadQuestion] = useState<string | null>(null);
  const isUnread = readQuestion !== question;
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
    /**
     * Event handlers for the card that contains the question. They ignore clicks and keys that began before the user
     * could have read it.
     */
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
        } else ignoreRepeatedPressOnOtherElements(event.currentTarget, event);
        isEarly.current = false;
      },
    },
  };
}
