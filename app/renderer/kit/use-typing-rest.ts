import { useEffect, useLayoutEffect, useRef, useState } from 'react';

/** Whoever writes on has gone on by then. */
const REST_MS = 1000;

/**
 * Whether a dialog that may come long after it was asked for opens: in the next pause of whoever writes. It
 * would take the letters, and the first blank would answer it.
 */
export function useTypingRest(isWanted: boolean): boolean {
  const typedAt = useRef(Number.NEGATIVE_INFINITY);
  const [isDue, setDue] = useState(false);

  useEffect(() => {
    const listener = new AbortController();
    const note = ({ type }: Event) => {
      // What is asked for with a press comes at once.
      typedAt.current = type === 'pointerdown' ? Number.NEGATIVE_INFINITY : performance.now();
    };
    for (const type of ['beforeinput', 'pointerdown']) {
      document.addEventListener(type, note, { capture: true, signal: listener.signal });
    }
    return () => listener.abort();
  }, []);

  useLayoutEffect(() => {
    if (!isWanted) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const openInPause = () => {
      const left = typedAt.current + REST_MS - performance.now();
      if (left > 0) timer = setTimeout(openInPause, left);
      else setDue(true);
    };
    openInPause();
    return () => {
      clearTimeout(timer);
      setDue(false);
    };
  }, [isWanted]);

  return isWanted && isDue;
}
