import { setTimeout } from 'node:timers/promises';
import { ErrorCode, NatsError } from 'nats';
import {
  HostActionErrorCode,
  HostActionRequest,
  HostActionResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { hostActionErrorResponse } from 'vostrel-sidecar-runtime/services/host-action-error';
import { getErrorMessage } from '../../../../base/common/message-of';
import type { RuntimeSessionIdentity } from '../runtime-availability';

export type HostActionExecutor = (request: HostActionRequest) => Promise<HostActionResponse>;

/** A request as the NATS client delivers it. */
interface HostActionMessage {
  data: Uint8Array;
  respond(data: Uint8Array): boolean;
}

/** Returns the error code and message if the request must be rejected, or null if it can be handled. */
function getRejection(
  request: HostActionRequest,
  { runtimeId, generation }: RuntimeSessionIdentity,
): { code: HostActionErrorCode; message: string } | null {
  const { UNSUPPORTED_ACTION, STALE_RUNTIME, DEADLINE_EXCEEDED } = HostActionErrorCode;
  const { protocolMajor, expectedRuntime, deadline, operationName } = request;
  if (protocolMajor !== 1) {
    return { code: UNSUPPORTED_ACTION, message: 'Unsupported host action protocol version.' };
  }
  if (expectedRuntime?.runtimeId !== runtimeId || expectedRuntime.generation !== generation) {
    return { code: STALE_RUNTIME, message: 'Host action runtime generation is stale.' };
  }
  if (deadline && deadline.getTime() <= Date.now()) {
    return { code: DEADLINE_EXCEEDED, message: 'Host action deadline has expired.' };
  }
  if (!operationName.trim()) {
    const message = 'Host action request is missing an operation name.';
    return { code: UNSUPPORTED_ACTION, message };
  }
  return null;
}

/** How long to wait before logging the start of an operation, so that logging doesn't delay short operations. */
const LOG_DELAY_MS = 5;

/** Logs the start of an operation, and returns a function that logs its end. */
function logStart(request: HostActionRequest): () => Promise<void> {
  const { actionId, conversationId, deadline, operationName: operation } = request;
  const startedAt = performance.now();
  const startLogged = setTimeout(LOG_DELAY_MS).then(() =>
    console.info('[host-actions:nats] operation started', {
      actionId,
      operation,
      conversationId,
      remainingMs: deadline ? deadline.getTime() - Date.now() : null,
    }),
  );
  return async () => {
    const durationMs = Math.round(performance.now() - startedAt);
    // Waits until the start has been logged, so that the log never shows the end first.
    await startLogged;
    console.info('[host-actions:nats] operation finished', { actionId, operation, durationMs });
  };
}

/** Sends a response, or an error instead if the response is too large. */
function sendResponse(message: HostActionMessage, response: HostActionResponse): void {
  const send = (sentResponse: HostActionResponse) =>
    message.respond(HostActionResponse.encode(sentResponse).finish());
  try {
    send(response);
  } catch (error) {
    const isTooLarge = error instanceof NatsError && error.code === ErrorCode.MaxPayloadExceeded;
    if (!isTooLarge) throw error;
    const { INTERNAL } = HostActionErrorCode;
    send(hostActionErrorResponse(response, INTERNAL, 'The response is too large to send.'));
  }
}

/**
 * Runs the requested host action, and sends the response. If the request is invalid or the action fails, the response
 * contains the error.
 */
async function answerMessage(
  message: HostActionMessage,
  identity: RuntimeSessionIdentity,
  execute: HostActionExecutor,
  onOperationStart: () => void,
): Promise<void> {
  let response: HostActionResponse;
  let logEnd = async () => {};
  try {
    const request = HostActionRequest.decode(message.data);
    const rejection = getRejection(request, identity);
    if (rejection) {
      const requestId = { actionId: request.actionId, expectedRuntime: identity };
      response = hostActionErrorResponse(requestId, rejection.code, rejection.message);
    } else {
      onOperationStart();
      logEnd = logStart(request);
      response = await execute(request);
    }
  } catch (error) {
    const unknownRequest = { actionId: '', expectedRuntime: identity };
    response = hostActionErrorResponse(
      unknownRequest,
      HostActionErrorCode.INTERNAL,
      getErrorMessage(error),
    );
  }
  try {
    sendResponse(message, response);
  } catch (error) {
    console.warn('[host-actions:nats] could not send a response:', getErrorMessage(error));
  }
  await logEnd();
}

/**
 * Handles host actions, which are operations that the cloud service requests from this computer. They run concurrently,
 * because some of them wait for the user's permission.
 */
export async function consumeHostActions(
  execute: HostActionExecutor,
  messages: AsyncIterable<HostActionMessage>,
  identity: RuntimeSessionIdentity,
  isCurrent: () => boolean,
  onOperationStart: () => void,
): Promise<void> {
  const pendingResponses = new Set<Promise<void>>();
  for await (const message of messages) {
    if (!isCurrent()) break;
    const pendingResponse = answerMessage(message, identity, execute, onOperationStart).finally(
      () => pendingResponses.delete(pendingResponse),
    );
    pendingResponses.add(pendingResponse);
  }
  await Promise.all(pendingResponses);
}
