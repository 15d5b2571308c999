const waiting = new Set<() => void>();
const LONGEST_WAIT_MS = 2000;

// A page that draws no frames has no idle moments either.
const requestMoment = (work: () => void) =>
  globalThis.requestIdleCallback?.(work, { timeout: LONGEST_WAIT_MS }) ?? setTimeout(work);

function workOff(): void {
  const [work] = waiting;
  if (!work) return;
  waiting.delete(work);
  try {
    work();
  } finally {
    if (waiting.size > 0) requestMoment(workOff);
  }
}

/** Does one piece of work after the other, each in a moment in which the page has nothing to do. */
export function whenIdle(work: () => void): () => void {
  if (waiting.size === 0) requestMoment(workOff);
  waiting.add(work);
  return () => void waiting.delete(work);
}
