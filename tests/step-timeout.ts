/** As long as a step may take on a busy machine: whoever waits for it goes on as soon as it is done. */
export const STEP_TIMEOUT_MS = 100_000;
