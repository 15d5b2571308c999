import { memo, type ReactNode, useDeferredValue, useEffect, useRef } from 'react';

/** How long to wait after showing a page again before `ensureVisible` checks whether the browser really displays it. */
const SETTLED_MS = 250;

/**
 * Works around browsers that keep hiding a page after its styles have made it visible again, which happens on busy
 * computers. Preserves the scroll position.
 */
function ensureVisible(page: HTMLElement): void {
  if (page.firstElementChild?.checkVisibility() !== false) return;
  page.style.display = 'none';
  page.getBoundingClientRect();
  page.style.display = '';
}

/**
 * Keeps a page mounted while another page covers it, so that its scroll position and entered text are preserved.
 * Updates of a hidden page have a low priority.
 */
export function KeepMountedPage({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  const deferredChildren = useDeferredValue(children);
  const pageRef = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!isShown) return;
    // On a busy computer, the browser sometimes fails to show the page, so check a moment later that it is visible.
    const timer = setTimeout(() => pageRef.current && ensureVisible(pageRef.current), SETTLED_MS);
    return () => clearTimeout(timer);
  }, [isShown]);
  return (
    <div
      ref={pageRef}
      className="kept-page"
      data-shown={isShown}
      aria-hidden={!isShown}
      inert={!isShown}
    >
      {isShown ? children : deferredChildren}
    </div>
  );
}

/** Stops updating its children while `isPaused` is true. Afterwards, shows their latest version. */
export const Pausable = memo(
  ({ children }: { isPaused: boolean; children: ReactNode }) => children,
  (_before, { isPaused }) => isPaused,
);
