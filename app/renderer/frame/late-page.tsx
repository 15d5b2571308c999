import { type ReactNode, useDeferredValue } from 'react';

/**
 * A page for each session. The one that was left stays until the next one is drawn, piece by piece:
 * whatever else has changed with it shows at once, and nothing stands still.
 */
export function LatePage({ session, children }: { session: string; children: ReactNode }) {
  const drawnSession = useDeferredValue(session, null);
  const drawn = useDeferredValue(children, null);
  return drawnSession === session ? children : drawn;
}
