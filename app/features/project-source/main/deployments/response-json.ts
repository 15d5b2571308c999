import { isRecord } from '../../../../../base/common/is-record';

/** The error for a request that the cloud service has refused. */
export class PublishApiError extends Error {
  override readonly name = 'PublishApiError';

  constructor(
    message: string,
    readonly status: number,
    readonly code?: string,
  ) {
    super(message);
  }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);
const messageIn = (value: unknown) => (isRecord(value) ? textOf(value.message) : undefined);

/**
 * Returns the body of a response. If the request was refused, throws a `PublishApiError` with the service's message.
 */
export async function responseJson(response: Response): Promise<Record<string, unknown>> {
  const body: unknown = await response.json().catch(() => null);
  if (response.ok && isRecord(body)) return body;
  const { detail, error } = isRecord(body) ? body : {};
  const message = messageIn(error) ?? messageIn(detail) ?? textOf(detail) ?? textOf(error);
  throw new PublishApiError(
    message ?? `Publish failed (${response.status}).`,
    response.status,
    isRecord(error) ? textOf(error.code) : undefined,
  );
}
