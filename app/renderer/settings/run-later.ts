/** How long “Saved” is shown. */
export const SAVED_MARK_MS = 2000;

/** Calls `run` after a delay. Returns a function that cancels this. */
export type RunLater = (milliseconds: number, run: () => void) => () => void;

export const runLater: RunLater = (milliseconds, run) => {
  const timer = setTimeout(run, milliseconds);
  return () => clearTimeout(timer);
};
