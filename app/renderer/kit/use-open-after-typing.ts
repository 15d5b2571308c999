import { useEffect, useLayoutEffect, useRef, useState } from 'react';

/** The length of a pause after which the user has probably finished typing. */
const REST_MS = 1000;

/**
 * Returns whether a dialog can open now. The dialog waits until the user has stopped typing. Otherwise, it would
 * receive the typed keys, and a space could press one of its buttons.
 */
export function useDelayDialogWhileTyping(shouldOpen: boolean): boolean {
  const typedAt = useRef(Number.NEGATIVE_INFINITY);
  const [isDue, setDue] = useState(false);

  useEffect(() => {
    const listener = new AbortController();
    const onInput = ({ type }: Event) => {
      typedAt.current = type === 'pointerdown' ? Number.NEGATIVE_INFINITY : performance.now();
    };
    for (const type of ['beforeinput', 'pointerdown']) {
      document.addEventListener(type, onInput, { capture: true, signal: listener.signal });
    }
    return () => listener.abort();
  }, []);

  useLayoutEffect(() => {
    if (!shouldOpen) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const openInPause = () => {
      const remainingMs = typedAt.current + REST_MS - performance.now();
      if (remainingMs > 0) timer = setTimeout(openInPause, remainingMs);
      else setDue(true);
    };
    openInPause();
    return () => {
      clearTimeout(timer);
      setDue(false);
    };
  }, [shouldOpen]);

  return shouldOpen && isDue;
}
