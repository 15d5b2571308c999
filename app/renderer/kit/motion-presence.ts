import { useLayoutEffect, useRef, useState } from 'react';
import { prefersReducedMotion } from './media';

/** Reads a duration such as "0.16s" or "160ms"; text without a number is no duration. */
export function parseDurationMs(text: string): number {
  const value = Number.parseFloat(text);
  if (Number.isNaN(value)) return 0;
  return text.endsWith('ms') ? value : value * 1000;
}

function exitDurationOf(element: Element | null): number {
  if (!element || prefersReducedMotion()) return 0;
  return parseDurationMs(
    getComputedStyle(element).getPropertyValue('--motion-exit-duration').trim(),
  );
}

/**
 * Keeps a closing surface mounted until its exit has played. The element behind `ref` names the
 * length of its exit in `--motion-exit-duration`.
 */
export function useMotionPresence<T extends Element = HTMLDivElement>(open: boolean) {
  const ref = useRef<T>(null);
  const [retained, setRetained] = useState(open);

  useLayoutEffect(() => {
    if (open) {
      setRetained(true);
      return;
    }
    if (!retained) return;
    const duration = exitDurationOf(ref.current);
    if (duration === 0) {
      setRetained(false);
      return;
    }
    const timer = window.setTimeout(() => setRetained(false), duration);
    return () => window.clearTimeout(timer);
  }, [open, retained]);

  const state: 'open' | 'closed' = open ? 'open' : 'closed';
  return { ref, present: open || retained, state };
}
