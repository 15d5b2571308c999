/*
 * Hands out the agent runtime's client only once both the backend and the client report that they
 * are ready. Callers either fail at once or, with `waitsForStart`, let a client that isn't ready
 * recover within a time limit.
 */
import type { SidecarClient } from 'vostrel-sidecar-runtime/services/sidecar-client';
import { createSidecarReadinessError } from 'vostrel-sidecar-runtime/services/sidecar-readiness';
import { withDeadline } from '../../../base/common/deadline';
import type { Backend } from './backend';

/**
 * Has an effect only together with `waitsForStart`, since nothing is awaited otherwise.
 */
const DEFAULT_SIDECAR_RECOVERY_TIMEOUT_MS = 10_000;

const DRAFT_GENERATION_TIMEOUT_MS = 60_000;

/**
 * Returns the agent runtime's client for generating texts, such as commit messages. Waits if the runtime is still
 * starting.
 */
export const getReadyDraftSidecar = (backend: Backend | null): Promise<SidecarClient> =>
  getReadySidecarClient(backend, 'draft-generation', {
    waitsForStart: true,
    timeoutMs: DRAFT_GENERATION_TIMEOUT_MS,
  });

/** Returns the agent runtime's client, or throws an error if the runtime isn't ready. */
export async function getReadySidecarClient(
  backend: Backend | null,
  reason: string,
  {
    waitsForStart = false,
    timeoutMs = DEFAULT_SIDECAR_RECOVERY_TIMEOUT_MS,
  }: { waitsForStart?: boolean; timeoutMs?: number } = {},
): Promise<SidecarClient> {
  if (!backend?.isReady()) throw createSidecarReadinessError('Backend not ready');
  const startingClient = backend.getSidecarClient();
  if (startingClient && waitsForStart && !startingClient.isReady()) {
    const timeoutMessage = `Local sidecar did not become ready for ${reason} in time.`;
    try {
      await withDeadline(() => startingClient.recoverLocalProcess(), timeoutMs, timeoutMessage);
    } catch (error) {
      // The deadline is recognized by its message alone, so this must compare the same string that
      // `withDeadline` received. Other recovery errors are rethrown unchanged.
      const hasTimedOut = error instanceof Error && error.message === timeoutMessage;
      throw hasTimedOut ? createSidecarReadinessError(timeoutMessage) : error;
    }
  }
  // Asks the backend again, because its client may have changed or gone during the wait.
  const client = backend.getSidecarClient();
  if (!client?.isReady()) throw createSidecarReadinessError('Local sidecar is not ready');
  return client;
}
