import { HostActionErrorCode } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import type { Conversation } from '../conversations/conversation';
import { conversationRequests } from '../conversations/conversation-requests';
import type { Fields } from './answer-fields';
import {
  executeConversationHostOperation,
  type HostOperationOptions,
} from './execute-host-operation';

export interface HostOperationRequest {
  /** What the host's desktop calls it, such as "git.status". */
  name: string;
  payload?: Fields;
  /** The text for the user when the host's answer says nothing. */
  fallback: string;
  /** The beginning of the action's id; made from the name when left out. */
  actionPrefix?: string;
  /** For an operation that must take place only once however often it is asked for. */
  actionId?: string;
}

export interface HostOperationFailure {
  error: string;
  /** The name of the host's error code, when the host answered with an error. */
  code?: string;
  /** What else the host said of it. */
  details?: string;
  retryable: boolean;
  retryAfterMs?: number;
  /** The conversation as it is now, when its host has gone. */
  conversation?: Conversation;
}

export type HostOperationOutcome = { result: Fields } | HostOperationFailure;

export const HOST_UNAVAILABLE_EVENT = 'vostrel:shared-host-runtime-unavailable';

const UNAVAILABLE_CODES = new Set([
  'HOST_RUNTIME_UNAVAILABLE',
  'HOST_OFFLINE',
  'STALE_RUNTIME',
  'LEASE_EXPIRED',
]);

export const isTransientCode = (code = '') =>
  code === 'DEADLINE_EXCEEDED' || UNAVAILABLE_CODES.has(code);

function newActionId(prefix: string): string {
  const random =
    globalThis.crypto?.randomUUID?.() ??
    `${Date.now()}-${Math.random().toString(36).slice(2, 10).padEnd(8, '0')}`;
  return `${prefix}-${random}`;
}

/** Reads the conversation again, and tells its views when its host is indeed not there. */
async function announceUnavailableHost(conversationId: string): Promise<Conversation | undefined> {
  const conversation = await conversationRequests
    .getConversation(conversationId)
    .catch(() => undefined);
  const status = conversation?.host_runtime?.status;
  if (!status || status === 'connected') return undefined;
  const detail = { conversation };
  window.dispatchEvent(new CustomEvent(HOST_UNAVAILABLE_EVENT, { detail }));
  return conversation;
}

export async function runHostOperation(
  conversationId: string,
  request: HostOperationRequest,
  options?: HostOperationOptions,
): Promise<HostOperationOutcome> {
  const { name, payload, fallback } = request;
  const prefix = request.actionPrefix ?? name.replaceAll('.', '-');
  const { outcome } = await executeConversationHostOperation(
    conversationId,
    { action_id: request.actionId ?? newActionId(prefix), operation_name: name, payload },
    options,
  );
  if (outcome?.$case !== 'error') {
    return outcome?.result ? { result: outcome.result } : { error: fallback, retryable: false };
  }
  const { message, retryable, retryAfterMs, safeDetails } = outcome.error;
  const code = HostActionErrorCode[outcome.error.code] ?? 'UNRECOGNIZED';
  const conversation = UNAVAILABLE_CODES.has(code)
    ? await announceUnavailableHost(conversationId)
    : undefined;
  return {
    // Whoever reads the reason learns nothing from the code.
    error: message.trim() || `Git status failed. (${code})`,
    code,
    retryable: retryable || isTransientCode(code),
    retryAfterMs,
    ...(safeDetails && { details: safeDetails }),
    ...(conversation && { conversation }),
  };
}
