import { APICallError, TypeValidationError } from 'ai';

export type FailureKind =
  /** No connection came about. */
  | 'unreachable'
  /** The answer ended before it was whole. */
  | 'broken-off'
  | 'silent'
  /** An event has a form that the client doesn't know. */
  | 'unreadable'
  | 'overloaded'
  | 'rate-limited'
  | 'empty'
  /** The answer reached the most tokens that the model may write. */
  | 'length'
  /** The provider's own rules stopped the answer, or let none begin. */
  | 'filtered'
  /** Something else than the provider answered. */
  | 'foreign'
  | 'too-long'
  | 'spending-limit'
  | 'invalid-key'
  /** The user has removed the key. */
  | 'no-key'
  /** The user's account with the provider is no longer connected. */
  | 'signed-out'
  /** The user's plan allows no more for a while. */
  | 'usage-limit'
  | 'unknown-model'
  | 'refused';

interface FailureDetails {
  status?: number;
  /** The provider's own words. */
  sentence?: string;
  /** When the provider wants to be asked again. */
  retryAfterMs?: number;
  /** When the plan allows more again, in seconds since the epoch. */
  resetsAt?: number;
  /** How many tokens the provider takes, where it says so. */
  mostTokens?: number;
}

/** What came of a request to a model in place of an answer. */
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
const fields = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {};

function parsed(text: unknown): unknown {
  try {
    return JSON.parse(String(text));
  } catch {
    return null;
  }
}

const LONGEST_SENTENCE = 500;

/** The innermost words: a provider that asks others hands their answer on as a text. */
function sentenceOf(body: unknown): string {
  const record = fields(body);
  const error = record.error === undefined ? record : fields(record.error);
  const inner = fields(error.metadata).raw;
  const words = (inner && (sentenceOf(parsed(inner)) || inner)) || error.message || record.error;
  return typeof words === 'string'
    ? words.replace(/\s+/g, ' ').trim().slice(0, LONGEST_SENTENCE)
    : '';
}

function retryAfter(headers: Record<string, string> = {}, now = Date.now()): number | undefined {
  const milliseconds = Number.parseFloat(headers['retry-after-ms'] ?? '');
  if (milliseconds >= 0) return milliseconds;
  const given = headers['retry-after'];
  if (!given) return undefined;
  const wait = /^\s*[\d.]+\s*$/.test(given) ? Number(given) * 1_000 : Date.parse(given) - now;
  return wait >= 0 ? wait : undefined;
}

/** Providers say in their sentence how much they take: "210000 tokens > 200000 maximum". */
function mostTokens(text: string): number | undefined {
  const found =
    /> (\d+) maximum/.exec(text) ??
    /maximum context length (?:is|of) (\d+)/.exec(text) ??
    /exceed context limit: .*> (\d+)/.exec(text) ??
    /limit:? (\d+), requested/.exec(text);
  return found ? Number(found[1]) : undefined;
}

/** ChatGPT says when, or after how many seconds. */
function resetsAt(body: unknown, now = Date.now()): number | undefined {
  const { resets_at, resets_in_seconds } = fields(fields(body).error);
  const seconds = Number(resets_at ?? Number(resets_in_seconds) + now / 1000);
  return seconds > 0 ? Math.round(seconds) : undefined;
}

function kindOf(status: number | undefined, text: string): FailureKind {
  if (status === undefined) return 'unreachable';
  if (status < 400) return 'broken-off';
  if (text.includes('usage_limit_reached')) return 'usage-limit';
  // Words that break a provider's rules may be refused before there is any answer.
  if (text.includes('invalid_prompt') || text.includes('input was flagged')) return 'filtered';
  if (status === 402 || text.includes('insufficient_quota') || text.includes('credit balance')) {
    return 'spending-limit';
  }
  // One request that is larger than what the key may use in a minute never gets through.
  if (
    status === 413 ||
    /context[ _](length|window|limit)|too long|too many tokens|request too large/.test(text)
  ) {
    return 'too-long';
  }
  if (status === 429) return 'rate-limited';
  if (status === 408 || status === 409 || status >= 500) return 'overloaded';
  if (status === 401) return 'invalid-key';
  if (status === 404) return 'unknown-model';
  return 'refused';
}

/** In the middle of an answer errors bear names in place of a status. */
const STATUS_OF_NAME: [RegExp, number][] = [
  [/invalid_prompt/, 400],
  [/overload/, 529],
  [/rate_limit/, 429],
  [/server_error|api_error|timeout/, 500],
];

export function toProviderFailure(error: unknown): ProviderFailure {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    if (cause instanceof ProviderFailure) return cause;
    // Whoever opens encrypted connections on the way has a certificate of his own.
    if (/CERT|SELF_SIGNED/.test(String(fields(cause).code))) return new ProviderFailure('foreign');
  }
  if (TypeValidationError.isInstance(error)) return new ProviderFailure('unreadable');
  // What goes wrong in the middle of an answer comes as a plain record.
  const { statusCode, responseBody, responseHeaders, code, type, data, message } = fields(error);
  const isCall = APICallError.isInstance(error);
  const named = STATUS_OF_NAME.find(([name]) => name.test(`${code} ${type}`))?.[1];
  const status = Number(statusCode ?? code) || (isCall ? Number.NaN : Number(named));
  if (!isCall && !(status >= 400)) return new ProviderFailure('broken-off');
  const sentence = sentenceOf(parsed(responseBody) ?? data) || (isCall ? '' : sentenceOf(error));
  const text = `${message} ${responseBody ?? ''} ${code} ${sentence}`.toLowerCase();
  return new ProviderFailure(kindOf(isCall ? (statusCode as number | undefined) : status, text), {
    ...(status ? { status } : {}),
    sentence,
    retryAfterMs: retryAfter(responseHeaders as Record<string, string> | undefined),
    mostTokens: mostTokens(text),
    resetsAt: resetsAt(parsed(responseBody)),
  });
}
