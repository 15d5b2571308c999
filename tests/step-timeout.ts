/** The timeout for a single step on a busy computer. Waiting ends as soon as the step is done. */
export const STEP_TIMEOUT_MS = 100_000;
