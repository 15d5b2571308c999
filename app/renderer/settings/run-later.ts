/** How long "Saved" stands. */
export const SAVED_MARK_MS = 2000;

/** Answers how to call it off. */
export type RunLater = (milliseconds: number, run: () => void) => () => void;

export const runLater: RunLater = (milliseconds, run) => {
  const timer = setTimeout(run, milliseconds);
  return () => clearTimeout(timer);
};
