import { useLayoutEffect, useRef, useState } from 'react';
import { prefersReducedMotion } from './media';

/** Parses a duration such as "0.16s" or "160ms". Returns 0 if the text has no number. */
export function parseDurationMs(text: string): number {
  const value = Number.parseFloat(text);
  if (Number.isNaN(value)) return 0;
  return text.endsWith('ms') ? value : value * 1000;
}

function readExitDuration(element: Element | null): number {
  if (!element || prefersReducedMotion()) return 0;
  return parseDurationMs(
    getComputedStyle(element).getPropertyValue('--motion-exit-duration').trim(),
  );
}

/**
 * Keeps a surface mounted while its closing animation runs. The surface must have the returned `ref`, and the CSS
 * variable `--motion-exit-duration`.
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
    const duration = readExitDuration(ref.current);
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
