import { APICallError, TypeValidationError } from 'ai';

export type FailureKind =
  /** No connection to the provider could be established. */
  | 'unreachable'
  /** The answer ended before it was complete. */
  | 'broken-off'
  | 'silent'
  | 'unreadable'
  | 'overloaded'
  | 'rate-limited'
  | 'empty'
  /** The answer reached the maximum number of tokens. */
  | 'length'
  /** The provider's content filter blocked the answer or cut it off. */
  | 'filtered'
  /** Something other than the provider has responded, such as a proxy. */
  | 'foreign'
  | 'too-long'
  | 'spending-limit'
  | 'invalid-key'
  /** The user has removed the key. */
  | 'no-key'
  /** The user's account with the provider is no longer connected. */
  | 'signed-out'
  /** The user's plan has reached its limit for now. */
  | 'usage-limit'
  | 'unknown-model'
  | 'refused';

interface FailureDetails {
  status?: number;
  /** The provider's own error message. */
  sentence?: string;
  /** How long to wait before the next request, according to the provider. */
  retryAfterMs?: number;
  /** When the plan can be used again, in seconds since the epoch. */
  resetsAt?: number;
  /** The provider's token limit for a request, if its error message contains one. */
  mostTokens?: number;
}

/** The reason why a request to a model got no complete answer. */
export class ProviderFailure extends Error {
  override name = 'ProviderFailure';
  constructor(
    readonly kind: FailureKind,
    readonly details: FailureDetails = {},
  ) {
    super([kind, details.status, details.sentence].filter(Boolean).join(' '));
  }
}

type Fields = Record<string, unknown>;
const toRecord = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {};

function parseJson(text: unknown): unknown {
  try {
    return JSON.parse(String(text));
  } catch {
    return null;
  }
}

const LONGEST_SENTENCE = 500;

/**
 * Returns the innermost error message. If a provider forwards requests to another one, its error can contain the other
 * provider's error as JSON text.
 */
function findErrorMessage(body: unknown): string {
  const record = toRecord(body);
  const error = record.error === undefined ? record : toRecord(record.error);
  const forwardedError = toRecord(error.metadata).raw;
  const forwardedMessage =
    forwardedError && (findErrorMessage(parseJson(forwardedError)) || forwardedError);
  const message = forwardedMessage || error.message || record.error;
  if (typeof message !== 'string') return '';
  return message.replace(/\s+/g, ' ').trim().slice(0, LONGEST_SENTENCE);
}

function retryAfter(headers: Record<string, string> = {}, now = Date.now()): number | undefined {
  const milliseconds = Number.parseFloat(headers['retry-after-ms'] ?? '');
  if (milliseconds >= 0) return milliseconds;
  const secondsOrDate = headers['retry-after'];
  if (!secondsOrDate) return undefined;
  const isInSeconds = /^\s*[\d.]+\s*$/.test(secondsOrDate);
  const delayMs = isInSeconds ? Number(secondsOrDate) * 1_000 : Date.parse(secondsOrDate) - now;
  return delayMs >= 0 ? delayMs : undefined;
}

/** Returns the token limit in an error message, such as 200000 in "210000 tokens > 200000 maximum". */
function mostTokens(text: string): number | undefined {
  const match =
    /> (\d+) maximum/.exec(text) ??
    /maximum context length (?:is|of) (\d+)/.exec(text) ??
    /exceed context limit: .*> (\d+)/.exec(text) ??
    /limit:? (\d+), requested/.exec(text);
  return match ? Number(match[1]) : undefined;
}

/**
 * Returns when a ChatGPT plan can be used again. ChatGPT sends either this time or the number of seconds until then.
 */
function resetsAt(body: unknown, now = Date.now()): number | undefined {
  const { resets_at, resets_in_seconds } = toRecord(toRecord(body).error);
  const seconds = Number(resets_at ?? Number(resets_in_seconds) + now / 1000);
  return seconds > 0 ? Math.round(seconds) : undefined;
}

const TOO_LONG = /context[ _](length|window|limit)|too long|too many tokens|request too large/;

/** Determines why a provider has refused a request, from the HTTP status and the text of the response. */
function determineFailureKind(status: number | undefined, text: string): FailureKind {
  if (status === undefined) return 'unreachable';
  if (status < 400) return 'broken-off';
  if (text.includes('usage_limit_reached')) return 'usage-limit';
  // A prompt that violates the provider's rules may be refused before there is any answer.
  if (text.includes('invalid_prompt') || text.includes('input was flagged')) return 'filtered';
  if (status === 402 || /insufficient_quota|credit balance/.test(text)) return 'spending-limit';
  // A request with more tokens than the API key may use in a minute can never succeed, so it counts as too long.
  if (status === 413 || TOO_LONG.test(text)) return 'too-long';
  if (status === 429) return 'rate-limited';
  if (status === 408 || status === 409 || status >= 500) return 'overloaded';
  if (status === 401) return 'invalid-key';
  if (status === 404) return 'unknown-model';
  return 'refused';
}

const STATUS_OF_NAME = [
  { name: /invalid_prompt/, status: 400 },
  { name: /overload/, status: 529 },
  { name: /rate_limit/, status: 429 },
  { name: /server_error|api_error|timeout/, status: 500 },
];

function createFailure(status: number | undefined, error: Fields, sentence: string) {
  const { message, code, responseBody, responseHeaders } = error;
  const text = `${message} ${responseBody ?? ''} ${code} ${sentence}`.toLowerCase();
  return new ProviderFailure(determineFailureKind(status, text), {
    ...(status ? { status } : {}),
    sentence,
    retryAfterMs: retryAfter(responseHeaders as Record<string, string> | undefined),
    mostTokens: mostTokens(text),
    resetsAt: resetsAt(parseJson(responseBody)),
  });
}

/** Converts any error of a request to a provider to a `ProviderFailure`, which says what kind of error it is. */
export function toProviderFailure(error: unknown): ProviderFailure {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    if (cause instanceof ProviderFailure) return cause;
    // An invalid certificate means that something else has responded instead of the provider, such as a company's
    // proxy.
    const isCertificateError = /CERT|SELF_SIGNED/.test(String(toRecord(cause).code));
    if (isCertificateError) return new ProviderFailure('foreign');
  }
  if (TypeValidationError.isInstance(error)) return new ProviderFailure('unreadable');

  const fields = toRecord(error);
  const sentence = findErrorMessage(parseJson(fields.responseBody) ?? fields.data);
  if (APICallError.isInstance(error)) return createFailure(error.statusCode, fields, sentence);

  // Errors that arrive in the middle of an answer are plain objects, and not instances of `Error`.
  const { statusCode, code, type } = fields;
  const statusOfName = STATUS_OF_NAME.find(({ name }) => name.test(`${code} ${type}`))?.status;
  const status = Number(statusCode ?? code) || statusOfName;
  if (status === undefined || status < 400) return new ProviderFailure('broken-off');
  return createFailure(status, fields, sentence || findErrorMessage(error));
}
