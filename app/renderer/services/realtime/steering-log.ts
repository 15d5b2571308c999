import { logStructured } from '../session/structured-log';

interface SteeringStage {
  stage: string;
  conversationId: string;
  commandId: string | null;
  revision: number | null;
  /** A reading of `performance.now`. */
  startedAt: number;
  durationScope: string;
  status?: string;
  outcome?: string;
}

/** Lets the log tell how long each step of steering a running turn took. */
export function logSteeringLifecycle(step: SteeringStage): void {
  logStructured('command_steering_lifecycle', {
    event: 'command_steering_lifecycle',
    stage: step.stage,
    conversation_id: step.conversationId,
    revision: step.revision,
    timestamp_utc: new Date().toISOString(),
    duration_ms: Math.max(0, performance.now() - step.startedAt),
    duration_scope: step.durationScope,
    ...(step.commandId !== null && { command_id: step.commandId }),
    ...(step.status !== undefined && { status: step.status }),
    ...(step.outcome !== undefined && { outcome: step.outcome }),
  });
}
