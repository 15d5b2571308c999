import type { ActorProjection } from '../cloud/actors/actor-records';
import { logStructured } from '../session/structured-log';

interface SteeringStage {
  stage: string;
  conversationId: string;
  commandId: string | null;
  revision: number | null;
  /** When the step began, as returned by `performance.now`. */
  startedAt: number;
  durationScope: string;
  status?: string;
  outcome?: string;
}

/** Logs the duration of a step in sending a prompt or stopping an agent. */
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

/**
 * Logs how long the window took to check or to apply a chat's new state. States in which the agent is still working
 * aren't logged.
 */
export function logProjectionApplication(
  stage: 'realtime_receipt' | 'reducer_application',
  { control }: Pick<ActorProjection, 'control'>,
  startedAt: number,
): void {
  if (control.phase === 'running' || control.phase === 'stopping') return;
  logSteeringLifecycle({
    stage,
    conversationId: control.conversation_id,
    commandId: control.active_command_id,
    revision: control.revision,
    startedAt,
    durationScope:
      stage === 'realtime_receipt' ? 'realtime_validation' : 'frontend_application_commit',
    status: control.phase,
  });
}
