import { setTimeout } from 'node:timers/promises';
import { ErrorCode, NatsError } from 'nats';
import {
  HostActionErrorCode,
  HostActionRequest,
  HostActionResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { hostActionErrorResponse } from 'vostrel-sidecar-runtime/services/host-action-error';
import { messageOf } from '../../../../base/common/message-of';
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
): [HostActionErrorCode, string] | null {
  const { protocolMajor, expectedRuntime, deadline, operationName } = request;
  if (protocolMajor !== 1) {
    return [HostActionErrorCode.UNSUPPORTED_ACTION, 'Unsupported host action protocol version.'];
  }
  if (expectedRuntime?.runtimeId !== runtimeId || expectedRuntime.generation !== generation) {
    return [HostActionErrorCode.STALE_RUNTIME, 'Host action runtime generation is stale.'];
  }
  if (deadline && deadline.getTime() <= Date.now()) {
    return [HostActionErrorCode.DEADLINE_EXCEEDED, 'Host action deadline has expired.'];
  }
  return operationName.trim()
    ? null
    : [HostActionErrorCode.UNSUPPORTED_ACTION, 'Host action request is missing an operation name.'];
}

/** An operation is logged only if it takes longer than this, so that logging doesn't delay short ones. */
const LOG_DELAY_MS = 5;

/** Logs the start of an operation, and returns a function that logs its end. */
function logStart(request: HostActionRequest): () => Promise<void> {
  const { actionId, conversationId, deadline, operationName: operation } = request;
  const startedAt = performance.now();
  const started = setTimeout(LOG_DELAY_MS).then(() =>
    console.info('[host-actions:nats] operation started', {
      actionId,
      operation,
      conversationId,
      remainingMs: deadline ? deadline.getTime() - Date.now() : null,
    }),
  );
  return async () => {
    const durationMs = Math.round(performance.now() - startedAt);
    await started;
    console.info('[host-actions:nats] operation finished', { actionId, operation, durationMs });
  };
}

async function answerMessage(
  message: HostActionMessage,
  identity: RuntimeSessionIdentity,
  execute: HostActionExecutor,
  onOperationStart: () => void,
): Promise<void> {
  let answer: HostActionResponse;
  let logEnd = async () => {};
  try {
    const request = HostActionRequest.decode(message.data);
    const rejection = getRejection(request, identity);
    if (rejection) {
      const { actionId } = request;
      answer = hostActionErrorResponse({ actionId, expectedRuntime: identity }, ...rejection);
    } else {
      onOperationStart();
      logEnd = logStart(request);
      answer = await execute(request);
    }
  } catch (error) {
    const { INTERNAL } = HostActionErrorCode;
    const unknownRequest = { actionId: '', expectedRuntime: identity };
    answer = hostActionErrorResponse(unknownRequest, INTERNAL, messageOf(error));
  }
  const respond = (response: HostActionResponse) =>
    message.respond(HostActionResponse.encode(response).finish());
  try {
    try {
      respond(answer);
    } catch (error) {
      if (!(error instanceof NatsError && error.code === ErrorCode.MaxPayloadExceeded)) throw error;
      const { INTERNAL } = HostActionErrorCode;
      respond(hostActionErrorResponse(answer, INTERNAL, 'The response is too large to send.'));
    }
  } catch (error) {
    console.warn('[host-actions:nats] could not send a response:', messageOf(error));
  }
  await logEnd();
}

/**
 * Handles requests until `isCurrent` returns false or the subscription ends, and then waits for the remaining
 * responses. Requests are handled at the same time, because some of them wait for the host's permission.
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
