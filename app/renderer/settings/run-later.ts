/** How long “Saved” is shown. */
export const SAVED_MARK_MS = 2000;

/** Calls `callback` after a delay. Returns a function that cancels this. */
export type RunLater = (milliseconds: number, callback: () => void) => () => void;

export const runLater: RunLater = (milliseconds, callback) => {
  const timer = setTimeout(callback, milliseconds);
  return () => clearTimeout(timer);
};
