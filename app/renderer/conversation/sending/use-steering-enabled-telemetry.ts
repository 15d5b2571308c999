import { useEffect, useRef } from 'react';
import type { ActorControl } from '../../services/cloud/actors/actor-records';
import { logSteeringLifecycle } from '../../services/realtime/steering-log';

interface CommandTiming {
  /** Returns the `performance.now` time at which the command was sent. */
  commandStartedAt(commandId: string): number | undefined;
  clearCommandTiming(commandId: string): void;
}

/**
 * Logs how long it took from sending a prompt until the user could steer its turn. Ignores turns that could already be
 * steered when the conversation was opened.
 */
export function useSteeringEnabledTelemetry(
  conversationId: string | null,
  control: ActorControl | null,
  isReady: boolean,
  { commandStartedAt, clearCommandTiming }: CommandTiming,
): void {
  const commandId = control?.active_command_id ?? null;
  const previous = useRef({ conversationId, isReady, commandId });
  useEffect(() => {
    const before = previous.current;
    previous.current = { conversationId, isReady, commandId };
    const isSameConversation =
      before.conversationId === conversationId && control?.conversation_id === conversationId;
    const wasReady = before.isReady && before.commandId === commandId;
    if (!commandId || !isSameConversation || !isReady || wasReady) return;

    const startedAt = commandStartedAt(commandId);
    if (startedAt === undefined) return;
    logSteeringLifecycle({
      stage: 'steering_enabled',
      conversationId,
      commandId,
      revision: control.revision,
      startedAt,
      durationScope: 'ui_send_to_steering_enabled',
    });
    clearCommandTiming(commandId);
  }, [conversationId, control, isReady, commandId, commandStartedAt, clearCommandTiming]);
}
