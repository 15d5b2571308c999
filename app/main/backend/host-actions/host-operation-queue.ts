import {
  HostActionErrorCode,
  type HostActionRequest,
  type HostActionResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { hostActionErrorResponse } from 'vostrel-sidecar-runtime/services/host-action-error';
import { InTurn } from '../../../../base/common/in-turn';

const HOST_OPERATION_FALLBACK_DEADLINE_MS = 185_000;
const HOST_OPERATION_STUCK_RELEASE_MS = 300_000;
/** Timers cannot wait longer, and would ring at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

type Operation = (request: HostActionRequest) => Promise<HostActionResponse>;

/** The promise's outcome, or what the fallback says when the time is up first. */
function settleWithin<Result>(
  promise: Promise<Result>,
  milliseconds: number,
  fallback: () => Result,
): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<Result>((resolve) => {
    const wait = Math.min(Math.max(0, milliseconds), LONGEST_TIMER_MS);
    timer = setTimeout(() => resolve(fallback()), wait);
  });
  return Promise.race([promise, late]).finally(() => clearTimeout(timer));
}

const deadlineExceeded = (request: HostActionRequest) =>
  hostActionErrorResponse(
    request,
    HostActionErrorCode.DEADLINE_EXCEEDED,
    'Host operation did not finish before its deadline; it may still complete.',
    { retryable: true },
  );

/**
 * Runs the host operations of one conversation one after the other, and those of others beside them.
 * Whoever asked is answered by the deadline, also while the operation still runs; one that never ends
 * holds the others up only for a while.
 */
export class HostOperationQueue {
  private readonly conversations = new InTurn();

  run(request: HostActionRequest, operation: Operation): Promise<HostActionResponse> {
    return new Promise((resolve) => {
      void this.conversations.run(request.conversationId, () => {
        const left = request.deadline
          ? request.deadline.getTime() - Date.now()
          : HOST_OPERATION_FALLBACK_DEADLINE_MS;
        const running = Promise.resolve().then(() => operation(request));
        resolve(settleWithin(running, left, () => deadlineExceeded(request)));
        const ended = running.then(
          () => {},
          () => {},
        );
        return settleWithin(ended, left + HOST_OPERATION_STUCK_RELEASE_MS, () => {
          const { actionId, operationName } = request;
          console.warn('[host-actions] releasing the queue past a frozen operation', {
            actionId,
            operationName,
          });
        });
      });
    });
  }
}
