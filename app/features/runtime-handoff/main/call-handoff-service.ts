import { getRecordOrEmptyObject, isRecord } from '../../../../base/common/is-record';
import { getTextOrNull } from '../../../../base/common/non-empty-text';
import { type CloudRequest, sendToCloud } from '../../../../base/node/cloud-request';
import type {
  RuntimeHandoffReadiness,
  RuntimeHandoffStatus,
} from '../../../shared/runtime-handoff';

export const API_REQUEST_TIMEOUT_MS = 30_000;
export const RECOVERY_REQUEST_TIMEOUT_MS = 10_000;
const API_RESPONSE_MAX_BYTES = 8 * 1024 * 1024;

export interface HandoffResponse {
  ok: boolean;
  status: number;
  /** The parsed response. Null if it isn't an object, can't be read completely or is too large. */
  body: Record<string, unknown> | null;
}

export interface HandoffCall extends Omit<CloudRequest, 'timeoutMs'> {
  /** The name of the operation in the message about a timeout. */
  operation: string;
  timeoutMs?: number;
}

async function readBody(response: Response): Promise<HandoffResponse['body']> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > API_RESPONSE_MAX_BYTES) return null;
    chunks.push(chunk);
  }
  const answer: unknown = JSON.parse(Buffer.concat(chunks).toString());
  return isRecord(answer) ? answer : null;
}

/** Sends a request about a handoff to the cloud service. The timeout includes reading the whole response. */
export async function callHandoffService(
  apiBaseUrl: string,
  path: string,
  { operation, timeoutMs = API_REQUEST_TIMEOUT_MS, ...request }: HandoffCall,
): Promise<HandoffResponse> {
  const response = await sendToCloud(apiBaseUrl, path, { ...request, timeoutMs }).catch((error) => {
    if ((error as Error).name !== 'TimeoutError') throw error;
    throw new Error(`${operation} timed out. Check the connection and retry.`);
  });
  const { ok, status } = response;
  return { ok, status, body: await readBody(response).catch(() => null) };
}

export const getHandoffApiPath = (conversationId: string): string =>
  `/runtime-handoff/${encodeURIComponent(conversationId)}`;

export const getHandoffStatus = ({ ok, body }: HandoffResponse): RuntimeHandoffStatus | null =>
  ok && body ? (body as unknown as RuntimeHandoffStatus) : null;

export const readHandoffStatus = async (
  apiBaseUrl: string,
  accessToken: string | null,
  conversationId: string,
): Promise<RuntimeHandoffStatus | null> =>
  getHandoffStatus(
    await callHandoffService(apiBaseUrl, `${getHandoffApiPath(conversationId)}/status`, {
      operation: 'Cloud handoff status recovery',
      timeoutMs: RECOVERY_REQUEST_TIMEOUT_MS,
      accessToken,
    }),
  );

interface ReadinessAnswer {
  status: number;
  /** Whether the cloud service is ready for handoffs. Null if the response doesn't say that. */
  readiness: RuntimeHandoffReadiness | null;
}

export async function fetchRuntimeHandoffReadiness(
  apiBaseUrl: string,
  accessToken: string,
): Promise<ReadinessAnswer> {
  const { ok, status, body } = await callHandoffService(apiBaseUrl, '/runtime-handoff/readiness', {
    operation: 'Cloud readiness check',
    accessToken,
  });
  const isAnswer = ok && typeof body?.ready === 'boolean';
  return { status, readiness: isAnswer ? (body as unknown as RuntimeHandoffReadiness) : null };
}

/** Returns the user-facing message of a response, regardless of the field that contains it. */
export function runtimeHandoffErrorMessage(
  body: HandoffResponse['body'],
  defaultMessage: string,
): string {
  const { detail, error } = body ?? {};
  const candidates = [
    detail,
    getRecordOrEmptyObject(detail).message,
    getRecordOrEmptyObject(error).message,
  ];
  return (
    candidates.map((text) => getTextOrNull(text)).find((text) => text?.trim()) ?? defaultMessage
  );
}
