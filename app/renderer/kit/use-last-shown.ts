import { useState } from 'react';

/** What a dialog or menu was opened with: it keeps its words while it leaves. */
export function useLastShown<Shown>(current: Shown | null | undefined): Shown | null {
  const [last, setLast] = useState<Shown | null>(null);
  if (current === null || current === undefined || current === last) return last;
  setLast(current);
  return current;
}
