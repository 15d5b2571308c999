/*
 * Turns a classified provider failure into the texts that the user sees, either as a final error
 * or during a pause before another attempt. Both look up the kind of failure in the same table, so
 * they give the same reason for it. The kind `unknown-model` has no entry there and is handled
 * before each lookup, because its message needs the model's name.
 */
import type { TurnError } from '../../runtime-link';
import type { FailureKind, ProviderFailure } from './provider-failure';

/**
 * What the user is told about one kind of failure. `text` receives the label of the provider or
 * plan, such as “ChatGPT”, and `advice` becomes the last sentence of the error.
 */
interface ErrorText {
  code: string;
  /**
   * If set, the provider's own sentence is left out of the error, even if there is one.
   */
  hidesProviderMessage?: boolean;
  text(provider: string): string;
  advice?: string;
  /**
   * Counts as false if it is missing, so a kind must opt in to being retryable.
   */
  retryable?: boolean;
}

const KEPT_WORK = 'The work so far is kept. Send “Continue”, or try again.';

/**
 * The `Record` type makes the compiler demand an entry for each new kind of failure. Several kinds
 * may share a code, such as the three with `provider_stream_failed`, and then differ only in text
 * and advice.
 */
const ERROR_TEXTS: Record<Exclude<FailureKind, 'unknown-model'>, ErrorText> = {
  unreachable: {
    code: 'provider_unreachable',
    hidesProviderMessage: true,
    text: (provider) => `No network connection to ${provider}.`,
    retryable: true,
  },
  'broken-off': {
    code: 'provider_stream_failed',
    text: (provider) => `The connection to ${provider} was interrupted.`,
    advice: KEPT_WORK,
    retryable: true,
  },
  silent: {
    code: 'provider_stream_failed',
    text: (provider) => `The connection to ${provider} timed out.`,
    advice: KEPT_WORK,
    retryable: true,
  },
  unreadable: {
    code: 'provider_stream_failed',
    text: (provider) => `The answer from ${provider} could not be read.`,
    advice: 'Try again, or choose another model.',
    retryable: true,
  },
  overloaded: {
    code: 'provider_overloaded',
    text: (provider) => `${provider} is overloaded or unavailable.`,
    retryable: true,
  },
  'rate-limited': {
    code: 'provider_rate_limited',
    text: (provider) => `${provider} is limiting requests from your account.`,
    retryable: true,
  },
  'spending-limit': {
    code: 'provider_credit_limit',
    text: (provider) => `The ${provider} account has reached its spending limit.`,
    advice:
      'Add credit or raise the spending limit on the provider’s website, then send your prompt again.',
  },
  'invalid-key': {
    code: 'provider_credentials_invalid',
    hidesProviderMessage: true,
    text: (provider) => `Invalid API key for ${provider}.`,
    advice: 'Enter another key in Settings, then try again.',
    // The user can enter another key, and then try again.
    retryable: true,
  },
  'no-key': {
    code: 'provider_credentials_missing',
    hidesProviderMessage: true,
    // The key is read again during a turn, so it can disappear after work has been done. That is
    // why the advice says that this work is kept.
    text: (provider) => `Missing ${provider} API key.`,
    advice: KEPT_WORK,
    retryable: true,
  },
  'signed-out': {
    code: 'codex_oauth_reconnect_required',
    text: (provider) => `The ${provider} account is no longer connected.`,
    advice: 'Connect your ChatGPT account again in Settings.',
    retryable: true,
  },
  'usage-limit': {
    code: 'chatgpt_usage_limit_reached',
    text: (provider) => `The ${provider} plan has reached its usage limit.`,
    retryable: true,
  },
  'too-long': {
    code: 'provider_context_limit',
    hidesProviderMessage: true,
    text: () => 'This chat is too long for the model’s context window.',
    advice: 'Shorten your prompt, or start a new chat.',
  },
  length: {
    code: 'provider_answer_cut',
    text: (provider) =>
      `The answer is incomplete, because it reached the length limit of ${provider}.`,
    advice: 'Send “Continue” to get the rest.',
  },
  empty: {
    code: 'provider_answer_empty',
    text: (provider) => `${provider} returned an empty answer.`,
    advice: 'Try again, or choose another model.',
    retryable: true,
  },
  filtered: {
    code: 'provider_answer_stopped',
    text: (provider) =>
      `The answer is incomplete: ${provider} stopped it because of its content policy.`,
    advice: 'Rephrase your prompt, or choose another model.',
  },
  foreign: {
    code: 'provider_answer_unreadable',
    text: (provider) =>
      `Vostrel got an answer that is not from ${provider}. It may come from a proxy, or from the sign-in page of your network.`,
    advice: 'Check your network connection, then try again.',
    retryable: true,
  },
  refused: {
    code: 'provider_refused',
    text: (provider) => `${provider} refused the request.`,
    advice: 'Change your prompt, or choose another model.',
  },
};

/**
 * Shorter waits get no reset time of their own.
 */
const MIN_MENTIONED_WAIT_MS = 60_000;

/**
 * Returns the time when the provider can be used again, in seconds since 1970, or undefined if
 * there is none to mention. A time given by the provider takes precedence over one calculated from
 * the wait.
 */
function endOfPause({ resetsAt, retryAfterMs = 0 }: ProviderFailure['details'], now: number) {
  if (resetsAt || retryAfterMs < MIN_MENTIONED_WAIT_MS) return resetsAt;
  // `now` and the wait are in milliseconds. Rounding up keeps the result from being earlier than
  // the end of the wait.
  return Math.ceil((now + retryAfterMs) / 1_000);
}

/**
 * Returns the error that the user sees if a provider fails. It includes the provider's own message, if there is one.
 */
export function createTurnError(
  failure: ProviderFailure,
  provider: string,
  model: string,
  now = Date.now(),
): TurnError {
  const { kind, details } = failure;
  // Returning here also narrows `kind`, so that the lookup below compiles.
  if (kind === 'unknown-model') {
    return createModelUnavailableError(
      `${provider} does not offer the model “${model}” to your account.`,
    );
  }
  const { code, hidesProviderMessage, text, advice, retryable = false } = ERROR_TEXTS[kind];
  const sentences = [text(provider)];
  if (details.sentence && !hidesProviderMessage)
    sentences.push(`${provider} says: “${details.sentence}”`);
  const resetsAt = endOfPause(details, now);
  // Needs both values. A wait of 30 seconds without a reset time adds no sentence, and a reset
  // time without a wait appears only in `reset_at`.
  if (resetsAt && details.retryAfterMs) {
    sentences.push(`Try again in ${formatDuration(details.retryAfterMs)}.`);
  }
  if (advice) sentences.push(advice);
  // The optional fields are omitted instead of being set to undefined.
  return {
    code,
    message: sentences.join(' '),
    retryable,
    ...(retryable ? { suggested_action: 'retry' } : {}),
    ...(resetsAt ? { reset_at: resetsAt } : {}),
  };
}

function formatDuration(milliseconds: number): string {
  const seconds = Math.round(milliseconds / 1_000);
  // Rounded seconds are used below two minutes, so 90,000 ms is “90 seconds” and 119,500 ms is
  // already “2 minutes”. Minutes therefore never need a singular.
  if (seconds < 120) return seconds === 1 ? 'a second' : `${seconds} seconds`;
  return `${Math.round(seconds / 60)} minutes`;
}

/** Returns the text that the user sees during the pause before another attempt. */
export function describeRetryPause(
  { kind }: ProviderFailure,
  provider: string,
  pauseMs: number,
): string {
  const reason = kind === 'unknown-model' ? '' : ERROR_TEXTS[kind].text(provider);
  return `${reason} Trying again in ${formatDuration(pauseMs)}.`;
}

/**
 * Also used before any request is sent, for example if no model is selected. It isn't retryable,
 * because the user has to choose another model first.
 */
export function createModelUnavailableError(reason: string): TurnError {
  return {
    code: 'provider_model_unavailable',
    message: `${reason} Choose another model and send your prompt again.`,
    retryable: false,
  };
}
