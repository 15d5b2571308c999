/*
 * Makes the HTTP request behind a host operation and decodes the JSON answer into the generated
 * message type.
 */
import { HostActionResponse } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { type ApiRequestOptions, jsonRequest } from '../../session/api-fetch';
import { apiPath, errorWithMessage, read } from '../request';

/**
 * The names are in snake case because the object is spread into the request body as it is.
 */
export interface HostOperation {
  action_id: string;
  operation_name: string;
  payload?: Readonly<Record<string, unknown>>;
  deadline?: string;
}

export type HostOperationOptions = Pick<ApiRequestOptions, 'signal' | 'timeoutMs'>;

/** Sends a request to the host of a chat, and returns the host's response. The cloud service forwards both. */
export async function executeConversationHostOperation(
  conversationId: string,
  operation: HostOperation,
  options: HostOperationOptions = {},
): Promise<HostActionResponse> {
  // The request fields are spread last, so `options` cannot replace them.
  const answer = await read<{ response?: unknown }>(
    apiPath`/chat/conversations/${conversationId}/host-operations/execute`,
    errorWithMessage('Failed to execute host operation'),
    { ...options, ...jsonRequest('POST', { ...operation, payload: operation.payload ?? {} }) },
  );
  // Accepts the host's response both inside a `response` field and as the whole answer.
  return HostActionResponse.fromJSON(answer.response ?? answer);
}
