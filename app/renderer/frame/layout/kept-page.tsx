import { memo, type ReactNode, useDeferredValue } from 'react';

/**
 * Stays as it is, scrolled and typed in, while another page lies in its place. What changes in it
 * meanwhile is drawn after what the user sees.
 */
export function KeptPage({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  const later = useDeferredValue(children);
  return (
    <div className="kept-page" data-shown={isShown} aria-hidden={!isShown} inert={!isShown}>
      {isShown ? children : later}
    </div>
  );
}

/** Is not drawn anew while it is paused, and takes what has changed when it goes on. */
export const Pausable = memo(
  ({ children }: { isPaused: boolean; children: ReactNode }) => children,
  (_before, { isPaused }) => isPaused,
);
