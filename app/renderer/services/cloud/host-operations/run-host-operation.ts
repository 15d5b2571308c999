import {
  type HostActionError,
  HostActionErrorCode,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import type { Conversation } from '../conversations/conversation';
import { conversationRequests } from '../conversations/conversation-requests';
import {
  executeConversationHostOperation,
  type HostOperationOptions,
} from './execute-host-operation';
import type { Fields } from './response-fields';

export interface HostOperationRequest {
  /** The operation's name in the protocol, such as `git.status`. */
  name: string;
  payload?: Fields;
  /** The error message if the host sends neither a result nor an error. */
  fallback: string;
  actionPrefix?: string;
  /**
   * The ID of an operation that the host must carry out only once, even if it receives several requests with this ID.
   * By default, the ID is random.
   */
  actionId?: string;
}

export interface HostOperationFailure {
  error: string;
  /** The error code, such as "HOST_OFFLINE". Undefined if the response contained none. */
  code?: string;
  /** Additional information about the error, from the computer that hosts the chat. */
  details?: string;
  retryable: boolean;
  retryAfterMs?: number;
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

/**
 * Loads the chat again to check whether its host is really unavailable. If so, notifies the rest of the window and
 * returns the chat.
 */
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

/**
 * Converts an error from the host to the result of the operation. If the host is unavailable, adds the current state of
 * the chat.
 */
async function createFailure(
  conversationId: string,
  { code: errorCode, message, retryable, retryAfterMs, safeDetails }: HostActionError,
): Promise<HostOperationFailure> {
  const code = HostActionErrorCode[errorCode] ?? 'UNRECOGNIZED';
  const conversation = UNAVAILABLE_CODES.has(code)
    ? await announceUnavailableHost(conversationId)
    : undefined;
  return {
    // The code means nothing to users, so it is shown only if the host sent no message.
    error: message.trim() || `Git status failed. (${code})`,
    code,
    retryable: retryable || isTransientCode(code),
    retryAfterMs,
    ...(safeDetails && { details: safeDetails }),
    ...(conversation && { conversation }),
  };
}

/** Runs an operation on the computer that hosts the chat. Returns its result, or the error if it failed. */
export async function runHostOperation(
  conversationId: string,
  { name, payload, fallback, actionPrefix, actionId }: HostOperationRequest,
  options?: HostOperationOptions,
): Promise<HostOperationOutcome> {
  const prefix = actionPrefix ?? name.replaceAll('.', '-');
  const { outcome } = await executeConversationHostOperation(
    conversationId,
    { action_id: actionId ?? newActionId(prefix), operation_name: name, payload },
    options,
  );
  if (outcome?.$case === 'error') return createFailure(conversationId, outcome.error);
  return outcome?.result ? { result: outcome.result } : { error: fallback, retryable: false };
}
