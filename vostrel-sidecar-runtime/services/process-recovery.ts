export interface ProcessRecoveryPolicy {
  /** Restarts within the window. */
  maxAttempts: number;
  retryWindowMs: number;
  baseDelayMs: number;
  maxDelayMs: number;
  /** After so long a life the next failure is a new one. */
  stableResetMs: number;
}

export const DEFAULT_PROCESS_RECOVERY_POLICY: ProcessRecoveryPolicy = {
  maxAttempts: 5,
  retryWindowMs: 60_000,
  baseDelayMs: 500,
  maxDelayMs: 5000,
  stableResetMs: 30_000,
};

const RETIREMENT_MS = 750;

/** The window holds all attempts, however long each takes to fail. */
export function resolveProcessRecoveryPolicy(
  startupTimeoutMs: number,
  commandTimeoutMs: number,
  overrides: Partial<ProcessRecoveryPolicy> = {},
): ProcessRecoveryPolicy {
  const policy = { ...DEFAULT_PROCESS_RECOVERY_POLICY, ...overrides };
  const longestAttempt = startupTimeoutMs + commandTimeoutMs + policy.maxDelayMs + RETIREMENT_MS;
  const retryWindowMs = Math.max(policy.retryWindowMs, policy.maxAttempts * longestAttempt);
  return { ...policy, retryWindowMs };
}

/** Counts the restarts of one run of failures. */
export class RestartBudget {
  private attempts: number[] = [];
  private lastReadyAt: number | null = null;

  constructor(
    private readonly policy: ProcessRecoveryPolicy,
    private readonly now: () => number = Date.now,
  ) {}

  noteReady(): void {
    this.lastReadyAt = this.now();
  }

  reset(): void {
    this.attempts = [];
  }

  /** The next restart, or null when there were enough. */
  next(): { attempt: number; delayMs: number } | null {
    const { maxAttempts, retryWindowMs, baseDelayMs, maxDelayMs, stableResetMs } = this.policy;
    const now = this.now();
    // Only the first restart after a success: the later ones of a run all count.
    if (this.lastReadyAt !== null) {
      if (now - this.lastReadyAt >= stableResetMs) this.reset();
      this.lastReadyAt = null;
    }
    this.attempts = this.attempts.filter((time) => time >= now - retryWindowMs);
    if (this.attempts.length >= maxAttempts) return null;
    this.attempts.push(now);
    const attempt = this.attempts.length;
    const delayMs = attempt === 1 ? 0 : Math.min(baseDelayMs * 2 ** (attempt - 2), maxDelayMs);
    return { attempt, delayMs };
  }
}
