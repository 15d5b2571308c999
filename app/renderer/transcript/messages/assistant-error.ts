import { redactSecrets } from '../../../../base/common/redact-secrets';

/** Describes why a turn failed. The information comes from the error's code, or from the text of the answer. */

export type AssistantErrorCode =
  | 'missing_api_key'
  | 'invalid_api_key'
  | 'rate_limit'
  | 'context_length'
  | 'network'
  | 'unsupported_attachment'
  | 'attachment_payload_limit_exceeded'
  | 'chatgpt_reconnect'
  | 'runtime_connection'
  | 'prompt_stopped'
  | 'runtime_session_changed'
  | 'auto_access_changed'
  | 'included_usage_limit'
  | 'wallet_balance_limit'
  | 'provider_credit_limit'
  | 'provider_rate_limit'
  | 'chatgpt_usage_limit'
  | 'managed_provider_rate_limit'
  | 'managed_provider_capacity_limit'
  | 'provider_overloaded'
  | 'answer_interrupted'
  | 'answer_stopped'
  | 'answer_cut'
  | 'answer_empty'
  | 'answer_unreadable'
  | 'model_unavailable'
  | 'request_refused'
  | 'actor_owner_lost'
  | 'user_left'
  | 'other_failure'
  | 'unknown';

export type ErrorProvider = 'Gemini' | 'Anthropic' | 'OpenAI';

interface ErrorAdvice {
  retryable?: boolean;
  suggestedAction?: string;
  /** When the usage limit resets, as a Unix timestamp in seconds. */
  resetAt?: number;
}

export interface AssistantErrorInfo extends ErrorAdvice {
  code: AssistantErrorCode;
  provider?: ErrorProvider;
  /** The error's message. Secrets are removed from the message and from `details`. */
  rawMessage: string;
  details?: string;
  /** The text that the agent wrote before the error occurred. */
  preamble?: string;
}

const MARKER = 'Sorry, I encountered an error:';
const TRACEBACK = 'Traceback (most recent call last)';
const UNSUPPORTED_ATTACHMENT =
  "The selected model doesn't support one or more of the attached file types";

const CODES: Readonly<Record<string, AssistantErrorCode>> = {
  codex_oauth_reconnect_required: 'chatgpt_reconnect',
  runtime_admission_cancelled: 'prompt_stopped',
  runtime_session_changed: 'runtime_session_changed',
  actor_owner_lost: 'actor_owner_lost',
  actor_user_left: 'user_left',
  attachment_payload_limit_exceeded: 'attachment_payload_limit_exceeded',
  routing_funding_changed: 'auto_access_changed',
  managed_included_usage_insufficient: 'included_usage_limit',
  managed_credits_insufficient: 'wallet_balance_limit',
  managed_concurrency_exceeded: 'managed_provider_rate_limit',
  managed_provider_rate_limited: 'managed_provider_rate_limit',
  managed_provider_payment_required: 'managed_provider_capacity_limit',
  provider_credit_limit: 'provider_credit_limit',
  provider_rate_limited: 'provider_rate_limit',
  chatgpt_usage_limit_reached: 'chatgpt_usage_limit',
  provider_overloaded: 'provider_overloaded',
  provider_stream_failed: 'answer_interrupted',
  provider_answer_stopped: 'answer_stopped',
  provider_answer_cut: 'answer_cut',
  provider_answer_empty: 'answer_empty',
  provider_answer_unreadable: 'answer_unreadable',
  provider_model_unavailable: 'model_unavailable',
  provider_refused: 'request_refused',
};

/** The codes of errors from a model provider. The error's message says which provider it is. */
const PROVIDER_CODES: ReadonlyMap<string, AssistantErrorCode> = new Map([
  ['provider_credentials_missing', 'missing_api_key'],
  ['provider_credentials_invalid', 'invalid_api_key'],
  ['provider_context_limit', 'context_length'],
  ['provider_unreachable', 'network'],
]);

function codeFor(backendCode: string): AssistantErrorCode | undefined {
  if (Object.hasOwn(CODES, backendCode)) return CODES[backendCode];
  return /^(?:origin_)?runtime_/.test(backendCode) ? 'runtime_connection' : undefined;
}

const containsAny = (text: string, words: readonly string[]) =>
  words.some((word) => text.includes(word));

/** Returns whether one of `words` appears after `first` on the same line. */
const isFollowedBy = (text: string, first: string, words: readonly string[]) =>
  text.split('\n').some((line) => {
    const start = line.indexOf(first);
    return start >= 0 && containsAny(line.slice(start + first.length), words);
  });

/** The tests that classify an error by its text. The first match applies. */
const TEXT_TESTS: readonly [AssistantErrorCode, (text: string) => boolean][] = [
  [
    'missing_api_key',
    (text) =>
      isFollowedBy(text, 'missing ', ['api key']) ||
      /api key not (?:set|found|configured)|set the [a-z_]*api_key/.test(text),
  ],
  [
    'invalid_api_key',
    (text) =>
      /invalid (?:api )?key/.test(text) ||
      containsAny(text, ['authenticationerror', '401', 'unauthorized', 'incorrect api key']),
  ],
  [
    'rate_limit',
    (text) => containsAny(text, ['ratelimit', 'rate limit', '429', 'quota', 'too many requests']),
  ],
  [
    'context_length',
    (text) =>
      containsAny(text, [
        'context window',
        'context length',
        'maximum context',
        'token limit',
        'too long',
      ]),
  ],
  [
    'network',
    (text) =>
      containsAny(text, [
        'connection',
        'timeout',
        'timed out',
        'network',
        'unreachable',
        'econnrefused',
        'dns',
      ]),
  ],
  [
    'unsupported_attachment',
    (text) =>
      containsAny(text, [
        "doesn't support one or more of the attached file",
        'media type',
        'mime',
      ]) || isFollowedBy(text, 'unsupported', ['file', 'media', 'image']),
  ],
];

export function classifyProviderErrorText(text: string): AssistantErrorCode {
  const lowerCased = text.toLowerCase();
  return TEXT_TESTS.find(([_code, matches]) => matches(lowerCased))?.[0] ?? 'unknown';
}

const PROVIDERS: readonly [ErrorProvider, string[]][] = [
  ['Gemini', ['gemini', 'google', 'vertex']],
  ['Anthropic', ['anthropic', 'claude']],
  ['OpenAI', ['openai', 'gpt']],
];

export function guessProvider(text: string): ErrorProvider | undefined {
  const lowerCased = text.toLowerCase();
  return PROVIDERS.find(([_provider, names]) => containsAny(lowerCased, names))?.[0];
}

/** Returns where the technical details begin, or -1. */
function detailsStart(text: string): number {
  const traceback = text.indexOf(TRACEBACK);
  return traceback >= 0 ? traceback : text.indexOf('\nFile "');
}

/**
 * Finds the error that follows `MARKER` in an answer's text. Older stored answers contain their errors in this form,
 * without a code.
 */
function findErrorInAnswer(text: string): AssistantErrorInfo | null {
  const markerIndex = text.indexOf(MARKER);
  if (markerIndex < 0) return null;
  const errorText = text.slice(markerIndex + MARKER.length).trim();
  const detailsIndex = detailsStart(errorText);
  const summaryEnd = detailsIndex < 0 ? errorText.length : detailsIndex;
  const summary = errorText.slice(0, summaryEnd).trim().replace(/\s+/g, ' ');
  const details = errorText.slice(summaryEnd).trim();
  const summaryAndDetails = `${summary}\n${details}`;
  return {
    code: classifyProviderErrorText(summaryAndDetails),
    provider: guessProvider(summaryAndDetails),
    rawMessage: redactSecrets(summary),
    details: redactSecrets(details) || undefined,
    preamble: text.slice(0, markerIndex).trim() || undefined,
  };
}

/** Returns information about the error that a text describes, or null if it describes none. */
export function assistantErrorFromText(
  message: string | null | undefined,
  backendCode?: string | null,
  advice: ErrorAdvice = {},
): AssistantErrorInfo | null {
  if (!message) return null;
  const rawMessage = redactSecrets(message.trim());
  const knownCode = backendCode ? codeFor(backendCode) : undefined;
  if (knownCode) return { code: knownCode, rawMessage, ...advice };
  if (message.trimStart().startsWith(UNSUPPORTED_ATTACHMENT)) {
    return { code: 'unsupported_attachment', rawMessage };
  }
  // If the message's text names a specific error, uses that one instead of the general error from `PROVIDER_CODES`.
  const errorInMessage = findErrorInAnswer(message);
  if (errorInMessage || !backendCode) return errorInMessage;
  return {
    code: PROVIDER_CODES.get(backendCode) ?? 'other_failure',
    provider: guessProvider(message),
    rawMessage,
    ...advice,
  };
}
