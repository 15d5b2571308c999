import {
  type KeyboardEvent as ReactKeyboardEvent,
  type MouseEvent as ReactMouseEvent,
  type RefObject,
  useEffect,
  useRef,
  useState,
} from 'react';
import { preventSecondPressOnOtherElements } from './ignore-second-press';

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
export function useIgnoreEarlyClicksOnQuestion(
  questionCard: RefObject<Element | null>,
  questionKey: string,
) {
  const [readQuestion, setReadQuestion] = useState<string | null>(null);
  const isUnread = readQuestion !== questionKey;
  const isEarly = useRef(false);
  useEffect(() => {
    if (!questionCard.current) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const unwatch = watchVisibility(questionCard.current, (isInSight) => {
      clearTimeout(timer);
      if (isInSight) timer = setTimeout(() => setReadQuestion(questionKey), READING_MS);
      else setReadQuestion(null);
    });
    return () => {
      clearTimeout(timer);
      unwatch();
    };
  }, [questionCard, questionKey]);

  return {
    isUnread,
    /**
     * Event handlers for the card that contains the question. They ignore clicks and key presses that began before the
     * user could have read the question.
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
        } else preventSecondPressOnOtherElements(event.currentTarget, event);
        isEarly.current = false;
      },
    },
  };
}
