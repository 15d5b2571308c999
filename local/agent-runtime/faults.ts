import { setTimeout as sleep } from 'node:timers/promises';
import { Metadata, type ServiceError, status } from '@grpc/grpc-js';
import { z } from 'zod';

/**
 * The faults that tests can cause, by method name, as JSON in `VOSTREL_RUNTIME_FAULTS`:
 * `{"SubmitPrompt": {"late_ms": 500, "fail": {"status": "UNAVAILABLE", "metadata": {}}, "times": 1}}`.
 * "Listen" stands for the moment before the runtime accepts connections.
 */
const faultSchema = z.record(
  z.string(),
  z.object({
    late_ms: z.number().nonnegative().default(0),
    /** Whether the call never returns. */
    hang: z.boolean().default(false),
    /** Whether the process ends at once, as in a crash. */
    crash: z.boolean().default(false),
    fail: z
      .object({
        status: z.enum(Object.keys(status).filter((name) => Number.isNaN(Number(name)))),
        metadata: z.record(z.string(), z.string()).default({}),
      })
      .optional(),
    /** Whether the simulated fault occurs after the call has done its work, instead of before. */
    after: z.boolean().default(false),
    /** The number of calls in which the fault occurs. By default, it occurs in all calls. */
    times: z.number().int().positive().optional(),
  }),
);

export type FaultInjector = <Answer>(
  method: string,
  work: () => Promise<Answer>,
) => Promise<Answer>;

/**
 * Returns a function that carries out a call, and simulates the fault that a test has configured for the call's method.
 */
export function createFaultInjector(faultsJson: string | undefined): FaultInjector {
  if (!faultsJson) return (_, work) => work();
  const faults = faultSchema.parse(JSON.parse(faultsJson));
  return async (method, work) => {
    const fault = faults[method];
    if (!fault || fault.times === 0) return await work();
    if (fault.times !== undefined) fault.times--;
    await sleep(fault.late_ms);
    // If `after` is set, the fault happens after the work was done. `after` must be combined with `crash`, `hang` or
    // `fail`, which end the call here. Without one of them, the code below would do the work a second time.
    if (fault.after) await work();
    if (fault.crash) process.kill(process.pid, 'SIGKILL');
    if (fault.hang) await new Promise(() => {});
    if (!fault.fail) return await work();
    const metadata = new Metadata();
    for (const [key, value] of Object.entries(fault.fail.metadata)) metadata.set(key, value);
    const code = status[fault.fail.status as keyof typeof status];
    const error: ServiceError = Object.assign(new Error('fault'), {
      code,
      details: 'fault',
      metadata,
    });
    throw error;
  };
}
