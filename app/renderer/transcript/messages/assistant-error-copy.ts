/*
 * Turns a classified failure into the title, description and actions that the error card shows.
 * `assistantErrorCopy` looks up the failure's code in one table, where an entry is either fixed
 * text or a function that builds the text from the failure's provider, message, reset time or
 * retry hint. Small helpers produce the parts that several entries share. The severity is a
 * separate lookup by the same code, so a new code has to be considered in both places.
 */
import type { AssistantErrorCode, AssistantErrorInfo } from './assistant-error';

/**
 * The card turns these into buttons. Apart from `retry`, each one needs an entry in the card's own
 * list of settings buttons, or nothing appears for it. `open_settings` and
 * `open_provider_settings` lead to the same section and differ only in their label.
 */
export type AssistantErrorAction =
  'open_settings' | 'open_provider_settings' | 'open_billing' | 'reconnect_chatgpt' | 'retry';

export interface AssistantErrorCopy {
  title: string;
  /**
   * If this equals the raw message and there are no further details, the card hides its details
   * section.
   */
  description: string;
  /**
   * The order has no effect, because the card puts settings buttons first and `retry` after them.
   * It shows two buttons at most.
   */
  actions: AssistantErrorAction[];
}

/**
 * Codes that are absent here get the tone “error”. The compiler doesn't ask for a decision about a
 * new code, as it does for `COPY`.
 */
const WARNINGS: ReadonlySet<AssistantErrorCode> = new Set([
  'rate_limit',
  'provider_rate_limit',
  'chatgpt_usage_limit',
  'provider_overloaded',
  'context_length',
  'unsupported_attachment',
  'missing_api_key',
  'chatgpt_reconnect',
  'included_usage_limit',
  'wallet_balance_limit',
  'answer_cut',
  'model_unavailable',
]);

export const getAssistantErrorSeverity = ({ code }: AssistantErrorInfo) =>
  WARNINGS.has(code) ? 'warning' : 'error';

/**
 * Formats a time given in whole seconds since 1970, or returns null so that callers can leave out
 * the sentence about it.
 */
function resetTimeOf(resetAt: number | undefined): string | null {
  // Zero counts as missing, and NaN, infinite or fractional values are rejected too.
  if (!resetAt || !Number.isSafeInteger(resetAt)) return null;
  const date = new Date(resetAt * 1000);
  // A safe integer can still be beyond what a date can hold, which is 8.64e12 seconds. Without
  // this check, the text “Invalid Date” would reach the user.
  if (Number.isNaN(date.getTime())) return null;
  // `undefined` selects the default locale. The time zone is also the system's, which the callers'
  // “your local time” relies on.
  return date.toLocaleString(undefined, {
    year: 'numeric',
    month: 'short',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  });
}

function chatgptLimit(resetAt: number | undefined): string {
  const time = resetTimeOf(resetAt);
  // Without a valid time, the middle entry is null or undefined-like and is filtered out, so the
  // other two sentences are still joined by a single space.
  return [
    'Your ChatGPT account has reached its usage limit.',
    time && `It resets at ${time} (your local time).`,
    'Your prompt remains in this chat; retry after the reset, or use a separately connected provider. A new chat will not reset the limit.',
  ]
    .filter(Boolean)
    .join(' ');
}

const appendRetryTime = (description: string, resetAt: number | undefined): string => {
  const time = resetTimeOf(resetAt);
  return time
    ? `${description} The provider suggests trying again at ${time} (your local time).`
    : description;
};

/**
 * Creates a table entry that uses the raw message as its description. Without further arguments,
 * `actions` is an empty array, so the entry itself asks for no button.
 */
const fromMessage =
  (title: string, ...actions: AssistantErrorAction[]) =>
  ({ rawMessage }: AssistantErrorInfo): AssistantErrorCopy => ({
    title,
    description: rawMessage,
    actions,
  });

/**
 * Returns an array so that it can be spread into a longer list. An undefined value means no retry.
 */
const retryIf = (canRetry: boolean | undefined): AssistantErrorAction[] =>
  canRetry ? ['retry'] : [];

/**
 * The `Record` type makes the compiler demand an entry for every code. Entries are functions where
 * the text or the actions depend on the failure.
 */
const COPY: Record<
  AssistantErrorCode,
  AssistantErrorCopy | ((info: AssistantErrorInfo) => AssistantErrorCopy)
> = {
  missing_api_key: ({ provider }) => ({
    title: `${provider ?? 'Provider'} API key missing`,
    description: provider
      ? `This chat is set to a ${provider} model, but no API key is configured for it. Add a key in Settings, or choose a model for which you have a key.`
      : 'No API key is configured for this chat’s model. Add a key in Settings, or choose a model for which you have a key.',
    actions: ['open_settings', 'retry'],
  }),
  // The inserted name brings its own trailing space, so that without a provider the sentence reads
  // “The configured key was not accepted”.
  invalid_api_key: ({ provider }) => ({
    title: `${provider ?? 'Provider'} rejected the API key`,
    description: `The configured ${provider ? `${provider} ` : ''}key was not accepted. Check that it is current and has access to this model.`,
    actions: ['open_settings', 'retry'],
  }),
  rate_limit: ({ provider }) => ({
    title: `${provider ?? 'The provider'} rate limit reached`,
    description:
      'The provider is temporarily refusing requests for this key. Wait a moment and retry, or switch to a different model.',
    actions: ['retry'],
  }),
  context_length: {
    title: 'Conversation too long for this model',
    description:
      'This conversation exceeds the selected model’s context window. Start a new chat, or switch to a model with a larger context.',
    actions: [],
  },
  // The fallback is in lower case because it stands in the middle of the title, unlike in the
  // entries whose title begins with it.
  network: ({ provider }) => ({
    title: `Couldn’t reach ${provider ?? 'the provider'}`,
    description:
      'The request never made it to the provider — usually a network hiccup or a provider outage. Retrying often resolves it.',
    actions: ['retry'],
  }),
  unsupported_attachment: {
    title: 'Attachment not supported by this model',
    description:
      'One or more attached files are in a format the selected model can’t read. Convert the file, or switch to a model with broader file support.',
    actions: ['retry'],
  },
  attachment_payload_limit_exceeded: ({ rawMessage }) => ({
    title: 'Selected files are too large together',
    description: rawMessage,
    actions: [],
  }),
  chatgpt_reconnect: {
    title: 'Reconnect ChatGPT',
    description:
      'Your ChatGPT sign-in expired and could not be renewed automatically. Sign in again to keep using ChatGPT models — no API key needed.',
    actions: ['reconnect_chatgpt', 'retry'],
  },
  runtime_connection: {
    title: 'Your prompt was not sent',
    description:
      'Vostrel could not confirm the connection. Your prompt is preserved here; try again when the connection recovers.',
    actions: ['retry'],
  },
  prompt_stopped: {
    title: 'Prompt stopped before sending',
    description:
      'Your prompt is preserved here. You can copy it into a new draft when you are ready.',
    actions: [],
  },
  runtime_session_changed: {
    title: 'The session changed',
    description:
      'Your prompt was not sent. Review it and the selected account before starting a new request.',
    actions: [],
  },
  auto_access_changed: {
    title: "Auto's model access changed",
    description:
      'Your available models changed before this turn started, so it was not run. Send it again and Auto will choose from your current models.',
    actions: ['retry'],
  },
  included_usage_limit: {
    title: 'Included usage cannot cover this request',
    description:
      'Open Billing to refresh your allowance and see its reset time. Adding Vostrel credits only helps when credit-funded usage is available for your account.',
    actions: ['open_billing'],
  },
  wallet_balance_limit: {
    title: 'Not enough Vostrel credits',
    description:
      'Add funds in Billing, or connect your own provider in Settings and choose one of its models. Retrying with the same funding source will not help until its balance changes.',
    actions: ['open_billing', 'open_provider_settings'],
  },
  provider_credit_limit: {
    title: 'Provider spending limit reached',
    description:
      'The selected provider account has reached its own credit or spending limit. Vostrel credits do not change that provider limit; update the provider account or choose another connected provider.',
    actions: ['open_provider_settings'],
  },
  // Retry is only offered if the failure suggests it. It then becomes the second button, after the
  // one for provider settings.
  provider_rate_limit: ({ resetAt, suggestedAction }) => ({
    title: 'Provider is temporarily limiting requests',
    description: appendRetryTime(
      'Wait for the provider limit to reset, or choose another available provider or model. Immediate retries with the same route may fail again.',
      resetAt,
    ),
    actions: ['open_provider_settings', ...retryIf(suggestedAction === 'retry')],
  }),
  chatgpt_usage_limit: ({ resetAt, suggestedAction }) => ({
    title: 'ChatGPT usage limit reached',
    description: chatgptLimit(resetAt),
    actions: ['open_provider_settings', ...retryIf(suggestedAction === 'retry')],
  }),
  // Without a suggested retry, the list is empty, since the user's own settings can't help here.
  managed_provider_rate_limit: ({ suggestedAction }) => ({
    title: 'Managed provider is temporarily limiting requests',
    description:
      'Wait for current requests to finish or for the managed provider limit to reset, then try again. Your own provider settings do not affect this limit.',
    actions: retryIf(suggestedAction === 'retry'),
  }),
  managed_provider_capacity_limit: {
    title: 'Managed provider capacity is unavailable',
    description:
      'Vostrel’s managed provider has reached its credit or spending limit. Try again later or contact support; changing your API keys will not affect this limit.',
    actions: [],
  },
  // Offers a retry whatever `suggestedAction` says, unlike the rate limits above.
  provider_overloaded: ({ resetAt }) => ({
    title: 'Provider is temporarily overloaded',
    description: appendRetryTime(
      'The provider could not accept this request. Wait a moment and retry, or choose another available model.',
      resetAt,
    ),
    actions: ['retry'],
  }),
  answer_interrupted: fromMessage('The answer was interrupted', 'retry'),
  answer_stopped: fromMessage('The model provider stopped the answer'),
  answer_cut: fromMessage('The answer reached its length limit'),
  answer_empty: fromMessage('The model returned no answer', 'retry'),
  answer_unreadable: fromMessage('Could not reach the model provider', 'retry'),
  model_unavailable: fromMessage('This model is not available', 'open_provider_settings'),
  request_refused: fromMessage('The agent could not answer'),
  user_left: fromMessage('The agent was stopped', 'retry'),
  actor_owner_lost: {
    title: 'The assistant stopped unexpectedly',
    description:
      'The runtime stopped before this turn finished. Some actions may already have happened, so Vostrel cannot safely continue this turn automatically. Review the partial result and start a new request if needed.',
    actions: [],
  },
  // Shares its title with `unknown`, but shows the actual message and offers a retry only if
  // `retryable` is true.
  other_failure: ({ rawMessage, retryable }) => ({
    title: 'Something went wrong',
    description: rawMessage,
    actions: retryIf(retryable),
  }),
  unknown: {
    title: 'Something went wrong',
    description:
      'The assistant hit an unexpected error while responding. Retrying is usually safe; the technical details below may help if it persists.',
    actions: ['retry'],
  },
};

/** Returns the title, description and actions that explain a failure to the user. */
export function assistantErrorCopy(info: AssistantErrorInfo): AssistantErrorCopy {
  const copy = COPY[info.code];
  // Fixed entries are returned without copying, so callers must not change the object or its
  // `actions`.
  return typeof copy === 'function' ? copy(info) : copy;
}
