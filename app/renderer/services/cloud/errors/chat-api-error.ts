import { isRecord } from '../../../../../base/common/is-record';
import { ApiResponseError } from '../../session/api-error';
import type { ChatErrorClassification } from './submission-failure';

export interface ChatApiErrorFacts {
  status: number;
  errorCode?: string | null;
  retryable?: boolean;
  /** What the service suggests to do next, such as "retry". */
  suggestedAction?: string | null;
  classification?: ChatErrorClassification;
}

/** A refusal with the service's own hints; the message is meant for the user. */
export class ChatApiError extends ApiResponseError {
  override readonly name = 'ChatApiError';
  readonly errorCode: string | null;
  override readonly retryable: boolean;
  readonly suggestedAction: string | null;
  readonly classification?: ChatErrorClassification;

  constructor(message: string, facts: ChatApiErrorFacts) {
    super(message, facts.status);
    this.errorCode = facts.errorCode ?? null;
    this.retryable = facts.retryable ?? false;
    this.suggestedAction = facts.suggestedAction ?? null;
    this.classification = facts.classification;
  }
}

type Members = Readonly<Record<string, unknown>>;

const asMembers = (value: unknown): Members | null => (isRecord(value) ? value : null);
const asText = (value: unknown) => (typeof value === 'string' ? value : null);
const asFilledText = (value: unknown) => (asText(value)?.trim() ? asText(value) : null);

/** A refusal comes as a `detail`, a text or a record, or as an `error` record. */
async function readRefusal(response: Response) {
  const body = asMembers(await response.json().catch(() => null));
  return {
    text: asFilledText(body?.detail),
    detail: asMembers(body?.detail),
    error: asMembers(body?.error),
  };
}

const codeOf = (refusal: Members | null) => asText(refusal?.error_code) ?? asText(refusal?.code);

/** Reads the service's refusal; it fails itself on no answer at all. */
export async function readChatApiError(
  response: Response,
  fallback: string,
): Promise<ChatApiError> {
  const { text, detail, error } = await readRefusal(response);
  const told = text ?? asFilledText(detail?.message) ?? asFilledText(error?.message);
  return new ChatApiError(told ?? (response.statusText || fallback), {
    status: response.status,
    errorCode: codeOf(detail) ?? codeOf(error),
    retryable: (detail ?? error)?.retryable === true,
    suggestedAction: asText((detail ?? error)?.suggested_action),
  });
}

export async function readErrorMessage(response: Response, fallback: string): Promise<string> {
  return (await readChatApiError(response, fallback)).message;
}

/** Throws what the service told of the refusal, with its code where it names one. */
export async function throwBackendError(response: Response, fallback: string): Promise<never> {
  const { text, detail, error } = await readRefusal(response);
  const message = text ?? (detail ? asFilledText(detail.message) : asText(error?.message));
  const code = asText(detail?.code) ?? asText(error?.code);
  const retryable = typeof detail?.retryable === 'boolean' ? detail.retryable : undefined;
  throw new ApiResponseError(message ?? fallback, response.status, code ?? undefined, retryable);
}
