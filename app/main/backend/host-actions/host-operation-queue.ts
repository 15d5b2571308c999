import {
  HostActionErrorCode,
  type HostActionRequest,
  type HostActionResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { hostActionErrorResponse } from 'vostrel-sidecar-runtime/services/host-action-error';
import { KeyedQueue } from '../../../../base/common/keyed-queue';

const HOST_OPERATION_FALLBACK_DEADLINE_MS = 185_000;
const HOST_OPERATION_STUCK_RELEASE_MS = 300_000;
/** The longest delay that `setTimeout` supports; with a longer one, it would fire immediately. */
const MAX_TIMER_DELAY_MS = 2 ** 31 - 1;

type Operation = (request: HostActionRequest) => Promise<HostActionResponse>;

/** Waits for the promise, but only for a limited time. After that, returns the result of `fallback`. */
function settleWithin<Result>(
  promise: Promise<Result>,
  milliseconds: number,
  fallback: () => Result,
): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<Result>((resolve) => {
    const delay = Math.min(Math.max(0, milliseconds), MAX_TIMER_DELAY_MS);
    timer = setTimeout(() => resolve(fallback()), delay);
  });
  return Promise.race([promise, timeout]).finally(() => clearTimeout(timer));
}

const createDeadlineError = (request: HostActionRequest) =>
  hostActionErrorResponse(
    request,
    HostActionErrorCode.DEADLINE_EXCEEDED,
    'Host operation did not finish before its deadline; it may still complete.',
    { retryable: true },
  );

/**
 * Runs the host actions of each conversation one after another, and those of different conversations in parallel. If an
 * action exceeds its deadline, returns an error response. The conversation's next action then waits until the late
 * action has ended, but only for a limited time.
 */
export class HostOperationQueue {
  private readonly conversations = new KeyedQueue();

  run(request: HostActionRequest, operation: Operation): Promise<HostActionResponse> {
    return new Promise((resolve) => {
      void this.conversations.run(request.conversationId, () => {
        const remainingMs = request.deadline
          ? request.deadline.getTime() - Date.now()
          : HOST_OPERATION_FALLBACK_DEADLINE_MS;
        const running = Promise.resolve().then(() => operation(request));
        resolve(settleWithin(running, remainingMs, () => createDeadlineError(request)));
        const ended = running.then(
          () => {},
          () => {},
        );
        return settleWithin(ended, remainingMs + HOST_OPERATION_STUCK_RELEASE_MS, () => {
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
