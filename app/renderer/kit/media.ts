/** Outside a browser's page there is no media to ask about. */
export function mediaQuery(query: string): MediaQueryList | undefined {
  return typeof window === 'undefined' ? undefined : window.matchMedia?.(query);
}

export const prefersReducedMotion = () =>
  mediaQuery('(prefers-reduced-motion: reduce)')?.matches ?? true;
