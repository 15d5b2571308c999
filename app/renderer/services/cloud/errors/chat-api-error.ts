import { isRecord } from '../../../../../base/common/is-record';
import { ApiResponseError } from '../../session/api-error';
import type { ChatErrorClassification } from './submission-failure';

export interface ChatApiErrorFacts {
  status: number;
  errorCode?: string | null;
  retryable?: boolean;
  /** The service's suggestion for the next step, such as `retry`. */
  suggestedAction?: string | null;
  classification?: ChatErrorClassification;
}

/** The error for a refused request, with the service's additional information. Its message can be shown to the user. */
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

/**
 * Reads the body of an error response, which contains either `detail`, as a text or an object, or an `error` object.
 */
async function readRefusal(response: Response) {
  const body = asMembers(await response.json().catch(() => null));
  return {
    text: asFilledText(body?.detail),
    detail: asMembers(body?.detail),
    error: asMembers(body?.error),
  };
}

const getCode = (refusal: Members | null) => asText(refusal?.error_code) ?? asText(refusal?.code);

/** Creates the error for a refused request. Rejects if the response can't be read. */
export async function readChatApiError(
  response: Response,
  fallback: string,
): Promise<ChatApiError> {
  const { text, detail, error } = await readRefusal(response);
  const message = text ?? asFilledText(detail?.message) ?? asFilledText(error?.message);
  return new ChatApiError(message ?? (response.statusText || fallback), {
    status: response.status,
    errorCode: getCode(detail) ?? getCode(error),
    retryable: (detail ?? error)?.retryable === true,
    suggestedAction: asText((detail ?? error)?.suggested_action),
  });
}

export async function readErrorMessage(response: Response, fallback: string): Promise<string> {
  return (await readChatApiError(response, fallback)).message;
}

/** Throws an error with the service's message, and with its code if there is one. */
export async function throwBackendError(response: Response, fallback: string): Promise<never> {
  const { text, detail, error } = await readRefusal(response);
  const message = text ?? (detail ? asFilledText(detail.message) : asText(error?.message));
  const code = asText(detail?.code) ?? asText(error?.code);
  const retryable = typeof detail?.retryable === 'boolean' ? detail.retryable : undefined;
  throw new ApiResponseError(message ?? fallback, response.status, code ?? undefined, retryable);
}
