/*
 * Wraps a plain function as a gRPC unary handler that runs it through the fault injector and
 * reports either its result or a service error to the callback.
 */
import type { handleUnaryCall } from '@grpc/grpc-js';
import type { FaultInjector } from './faults';
import { isServiceError, RuntimeFailure, toServiceError } from './runtime-failure';

export function createGrpcMethodFactory(
  injectFault: FaultInjector,
  log: (message: string) => void,
) {
  return <Request, Answer>(
    method: string,
    work: (request: Request) => Answer | Promise<Answer>,
  ): handleUnaryCall<Request, Answer> =>
    async (call, callback) => {
      try {
        // The async wrapper turns a synchronous throw from `work` into a rejection.
        callback(null, await injectFault(method, async () => work(call.request)));
      } catch (error) {
        // Expected failures reach the caller without a log entry; only the others leave a stack
        // trace.
        const expected = error instanceof RuntimeFailure || isServiceError(error);
        if (!expected) log(`${method} failed: ${(error as Error)?.stack}`);
        callback(isServiceError(error) ? error : toServiceError(error));
      }
    };
}

export type UnaryMethodFactory = ReturnType<typeof createGrpcMethodFactory>;
