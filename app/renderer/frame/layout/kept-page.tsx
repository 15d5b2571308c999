import { memo, type ReactNode, useDeferredValue, useEffect, useRef } from 'react';

/** A page that has come back is drawn by then. */
const SETTLED_MS = 250;

/**
 * At times, on a busy computer, the browser goes on hiding a page that has come back, until it has to lay it out
 * from the beginning. What was scrolled stays so.
 */
function showForCertain(page: HTMLElement): void {
  if (page.firstElementChild?.checkVisibility() !== false) return;
  page.style.display = 'none';
  page.getBoundingClientRect();
  page.style.display = '';
}

/**
 * Stays as it is, scrolled and typed in, while another page lies in its place. What changes in it
 * meanwhile is drawn after what the user sees.
 */
export function KeptPage({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  const later = useDeferredValue(children);
  const page = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!isShown) return;
    const look = setTimeout(() => page.current && showForCertain(page.current), SETTLED_MS);
    return () => clearTimeout(look);
  }, [isShown]);
  return (
    <div
      ref={page}
      className="kept-page"
      data-shown={isShown}
      aria-hidden={!isShown}
      inert={!isShown}
    >
      {isShown ? children : later}
    </div>
  );
}

/** Is not drawn anew while it is paused, and takes what has changed when it goes on. */
export const Pausable = memo(
  ({ children }: { isPaused: boolean; children: ReactNode }) => children,
  (_before, { isPaused }) => isPaused,
);
