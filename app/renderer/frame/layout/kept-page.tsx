import type { ReactNode } from 'react';

/** Stays as it is, scrolled and typed in, while another page lies in its place. */
export function KeptPage({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  return (
    <div className="kept-page" data-shown={isShown} aria-hidden={!isShown} inert={!isShown}>
      {children}
    </div>
  );
}
