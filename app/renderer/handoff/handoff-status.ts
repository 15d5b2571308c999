import type { RuntimeHandoffPhase } from '../../shared/runtime-handoff-phase';

/** Which side holds authority over a conversation, as the cloud service decides it. */
export interface RuntimeHandoffStatus {
  conversation_id: string;
  handoff_id?: string | null;
  phase: RuntimeHandoffPhase;
  direction?: 'to_cloud' | 'to_local' | null;
  protocol_version?: number;
  strict_actor_placement?: boolean;
  runtime_connected?: boolean;
  cloud_runtime_state?: string | null;
  status_message?: string | null;
  recovery_required?: boolean;
  runtime_provider?: string | null;
  origin?: unknown;
  warnings?: unknown;
  [field: string]: unknown;
}

const SETTLED_PHASES = new Set<RuntimeHandoffPhase>(['idle', 'active_cloud', 'failed']);
const PROTOCOL_VERSION = 3;

export const isHandoffInFlight = ({ phase }: RuntimeHandoffStatus): boolean =>
  !SETTLED_PHASES.has(phase);

/** A return to this computer that failed leaves the work in the cloud. */
export const isCloudAuthority = ({ phase, direction }: RuntimeHandoffStatus): boolean =>
  phase === 'active_cloud' || (phase === 'failed' && direction === 'to_local');

/** No work may move to a cloud that would let both sides take prompts. */
export function parseRuntimeHandoffStatus(value: unknown): RuntimeHandoffStatus {
  if (typeof value !== 'object' || value === null) {
    throw new Error('The cloud runtime returned an invalid response.');
  }
  const status = value as RuntimeHandoffStatus;
  const movesToCloud =
    status.direction === 'to_cloud' && status.phase !== 'idle' && status.phase !== 'failed';
  const isCompatible =
    status.protocol_version === PROTOCOL_VERSION && status.strict_actor_placement === true;
  if (movesToCloud && !isCompatible) {
    throw new Error(
      'Cloud runtime requires a compatible Vostrel backend. Update the backend before continuing.',
    );
  }
  return status;
}
