import type { CodexOAuthStatus, OpenRouterOAuthStatus } from '../../../shared/channels/credentials';
import type { SignInState } from './provider-sign-in';

/** The texts and buttons in the row of an account. */
export interface SignInRowView {
  detail: string;
  /** An additional line of text below `detail`. */
  note?: string;
  error: string | null;
  /** The label of an additional button that solves the error. */
  remedy?: string;
  /** The label of the row's main button. Missing while the status is unknown. */
  action?: 'Connect' | 'Disconnect' | 'Cancel' | 'Retry';
  isBusy: boolean;
}

const NEEDS_ATTENTION = 'Saved connection needs attention.';
const UNAVAILABLE = 'Connection status is temporarily unavailable.';

const planTypeLabel = (planType: string | null): string =>
  planType ? planType.charAt(0).toUpperCase() + planType.slice(1) : '';

function chatGptText({ connected, connectionError, accountLabel, planType }: CodexOAuthStatus) {
  if (connectionError) return NEEDS_ATTENTION;
  if (!connected) return 'Use your ChatGPT account with Vostrel. No API key needed.';
  const plan = planTypeLabel(planType);
  return `Vostrel is connected to ${accountLabel ?? 'your ChatGPT account'}.${plan && ` ${plan} plan.`}`;
}

export function openRouterConnectionText({
  connected,
  connectionError,
  validationStatus,
  redactedLabel,
}: OpenRouterOAuthStatus): string {
  if (!connected) return 'Use your OpenRouter account with Vostrel. No API key needed.';
  if (connectionError || validationStatus === 'invalid') return NEEDS_ATTENTION;
  if (validationStatus === 'unverified') return 'Saved connection has not been checked yet.';
  const label = redactedLabel ? `: ${redactedLabel}` : '';
  return `Vostrel is connected to your OpenRouter account${label}.`;
}

function getAction({ busy, status }: SignInState<{ connected: boolean }>): SignInRowView['action'] {
  if (busy) return busy === 'disconnect' ? 'Disconnect' : 'Cancel';
  return status?.connected ? 'Disconnect' : 'Connect';
}

export const NO_CHATGPT_ACCOUNT: CodexOAuthStatus = {
  connected: false,
  accountLabel: null,
  planType: null,
  expiresAt: null,
};

/**
 * Returns the texts and the button for the row of the ChatGPT account. The button says “Retry” if the status couldn't
 * be loaded.
 */
export function createChatGptRowView(state: SignInState<CodexOAuthStatus>): SignInRowView {
  const { busy, error, hasStatusRequestFailed } = state;
  const status = state.status ?? NO_CHATGPT_ACCOUNT;
  const canRetry = hasStatusRequestFailed && !busy;
  // If no account is connected, show the error instead of an account. If an account is connected, keep showing the
  // account, even though its status couldn't be refreshed.
  if (canRetry && !status.connected) {
    return { detail: UNAVAILABLE, error, action: 'Retry', isBusy: false };
  }
  const isChecking = state.status === null && busy === null;
  const accountAction = isChecking ? undefined : getAction(state);
  return {
    detail: isChecking ? 'Checking connection status…' : chatGptText(status),
    note: canRetry ? UNAVAILABLE : undefined,
    error: error ?? status.connectionError ?? null,
    remedy: status.connectionError && 'Connect paid plan',
    action: canRetry ? 'Retry' : accountAction,
    isBusy: busy !== null,
  };
}

export const NO_OPENROUTER_ACCOUNT: OpenRouterOAuthStatus = {
  connected: false,
  redactedLabel: null,
  validationStatus: null,
  lastValidatedAt: null,
  remoteRevocationSupported: false,
};

/** Returns the texts and the button for the row of the OpenRouter account. */
export function createOpenRouterRowView(state: SignInState<OpenRouterOAuthStatus>): SignInRowView {
  const { busy, error } = state;
  const status = state.status ?? NO_OPENROUTER_ACCOUNT;
  return {
    detail: openRouterConnectionText(status),
    note: status.connected ? 'Disconnect removes the local key from this device.' : undefined,
    error: error ?? status.connectionError ?? null,
    remedy: status.connectionError && 'Recheck credits',
    action: getAction(state),
    isBusy: busy !== null,
  };
}
