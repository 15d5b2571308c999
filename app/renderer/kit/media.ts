/** Returns undefined outside a browser page, where there are no media queries. */
export function mediaQuery(query: string): MediaQueryList | undefined {
  return typeof window === 'undefined' ? undefined : window.matchMedia?.(query);
}

export const prefersReducedMotion = () =>
  mediaQuery('(prefers-reduced-motion: reduce)')?.matches ?? true;
