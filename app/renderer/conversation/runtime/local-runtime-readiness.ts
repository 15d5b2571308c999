/*
 * Decides what the composer says about the agent runtime, whether it accepts prompts and whether
 * it offers a retry. deriveLocalRuntimeReadiness tests the conditions in a fixed order and returns
 * at the first match: offline window, overdue requirement, no session or still starting,
 * connected, reconnecting, and finally disconnected. It keeps no state and starts no timer, so the
 * result changes with time only if it is called again with a larger waitedMs.
 */
import type { LocalRuntimeStatus } from './local-runtime-status';
import { describeMissingRequirement } from './missing-requirement-message';

/** Whether the agent runtime on this computer accepts prompts, and the message that the composer shows about it. */
export interface LocalRuntimeReadiness {
  status: LocalRuntimeStatus['status'] | 'offline';
  isAvailable: boolean;
  composerMessage: string | null;
  tone: 'info' | 'warning' | 'error';
  canRetry: boolean;
  isRetrying: boolean;
  /**
   * Can be set while canRetry is false, for example during a retry, so canRetry decides whether
   * the action is offered.
   */
  retryLabel?: string;
  retry(): void;
}

export interface ReadinessFacts {
  sessionId: string | null;
  status: LocalRuntimeStatus;
  isOnline: boolean;
  isRetrying: boolean;
  waitedMs: number;
  retry(): void;
}

/**
 * Keeps short interruptions silent: at 499 ms the composer shows nothing, at 500 ms it shows the
 * message.
 */
export const REPORT_INTERRUPTION_AFTER_MS = 500;
/** The delay before a failure is shown, because most failures are resolved sooner. */
export const REPORT_FAILURE_AFTER_MS = 3000;
/** The delay after which the composer explains what takes so long, even if nothing has failed. */
export const REPORT_DELAY_AFTER_MS = 20_000;

const INTERRUPTED = 'Connection interrupted. Reconnecting automatically.';

/** Explains why the agent runtime isn't connected, and what the user can do about it. */
export function localRuntimeDisconnectedMessage({
  phase,
  reasonCode,
  retryable,
}: Pick<LocalRuntimeStatus, 'phase' | 'reasonCode' | 'retryable'>): string {
  // Comes before the reason code, because an expired sign-in has its own way out whatever else is
  // reported.
  if (phase === 'auth_required') {
    return 'Your Vostrel sign-in needs to be renewed. Sign in again to continue. Your message is saved.';
  }
  if (reasonCode === 'account_disabled') {
    return 'This account no longer has access to Vostrel. Sign in with another account or contact your admin. Your message is saved.';
  }
  return retryable
    ? 'Vostrel can’t connect right now. Your message is saved. Try again.'
    : 'Vostrel can’t reconnect automatically. Your message is saved. Restart the app, then try again.';
}

export function deriveLocalRuntimeReadiness(facts: ReadinessFacts): LocalRuntimeReadiness {
  const { sessionId, status: runtime, isRetrying, retry } = facts;
  const { status, phase, canAttemptSend, missing } = runtime;
  // The defaults for a result without a retry. They are spread first, so a branch can override
  // canRetry.
  const quiet = { canRetry: false, isRetrying, retry };
  // Comes first, so an offline window hides even a connected runtime.
  if (!facts.isOnline) {
    return {
      ...quiet,
      status: 'offline',
      isAvailable: false,
      composerMessage: INTERRUPTED,
      tone: 'warning',
    };
  }
  const isAvailable = Boolean(sessionId) && canAttemptSend;
  // A failed requirement is reported after 3000 ms, one that is only late after 20,000 ms.
  const patienceMs = missing?.hasFailed ? REPORT_FAILURE_AFTER_MS : REPORT_DELAY_AFTER_MS;
  // A disconnected runtime is left out because it needs its own explanation at the end, not the
  // promise that the app will keep trying. A connected runtime can get here and stays available.
  if (missing && status !== 'disconnected' && facts.waitedMs >= patienceMs) {
    return {
      ...quiet,
      status,
      isAvailable,
      composerMessage: describeMissingRequirement(missing),
      tone: 'warning',
      canRetry: !isRetrying,
      retryLabel: 'Try again',
    };
  }
  if (!sessionId || status === 'starting') {
    return {
      ...quiet,
      status,
      isAvailable,
      composerMessage: 'Getting Vostrel ready… You can send your message when it’s connected.',
      tone: 'info',
    };
  }
  // Available even if canAttemptSend is false, as it is for a page without the desktop
  // application, whose status is set to "connected".
  if (status === 'connected') {
    return { ...quiet, status, isAvailable: true, composerMessage: null, tone: 'info' };
  }
  if (status === 'reconnecting') {
    return {
      ...quiet,
      status,
      isAvailable: canAttemptSend,
      composerMessage: facts.waitedMs >= REPORT_INTERRUPTION_AFTER_MS ? INTERRUPTED : null,
      tone: 'warning',
    };
  }
  const signsIn = phase === 'auth_required';
  const retryingMessage = signsIn ? 'Opening sign-in…' : 'Trying to reconnect…';
  // A disabled account whose backend state is retryable still gets "Try again". A permanent
  // failure gets no retry, and neither does a retry that is already running.
  return {
    ...quiet,
    status,
    isAvailable: canAttemptSend,
    composerMessage: isRetrying ? retryingMessage : localRuntimeDisconnectedMessage(runtime),
    tone: 'error',
    canRetry: !isRetrying && (signsIn || (phase === 'unavailable' && runtime.retryable)),
    retryLabel: signsIn ? 'Sign in again' : 'Try again',
  };
}
