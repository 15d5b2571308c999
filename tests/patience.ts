/** The timeout for a single step on a busy computer. Waiting ends as soon as the step is done. */
export const PATIENCE_MS = 100_000;
