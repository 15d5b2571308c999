/** Returns undefined outside a browser page, where there are no media queries. */
export function getMediaQuery(query: string): MediaQueryList | undefined {
  return typeof window === 'undefined' ? undefined : window.matchMedia?.(query);
}

export const prefersReducedMotion = () =>
  getMediaQuery('(prefers-reduced-motion: reduce)')?.matches ?? true;
