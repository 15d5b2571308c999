/*
 * Sends commands and stops the running one, and keeps the times that both are measured from. A
 * stop is tried on the local runtime first if that is allowed, and through the cloud otherwise or
 * if the local attempt fails. Neither answer ends the stop: it stays in state until the inputs
 * show that its command is no longer the stoppable one or that the control belongs to another
 * conversation, and an effect then clears it.
 */
import { useCallback, useEffect, useState } from 'react';
import { useLatest } from '../../kit/use-latest';
import type { ActorCommand, ActorControl } from '../../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../../services/cloud/actors/collaborator-prompt';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { canCancelThroughLocalRuntime } from '../../services/placement/conversation-placement';
import { logSteeringLifecycle } from '../../services/realtime/steering-log';
import { type MessageContext, sendMessage } from './send-message';

export interface SendStopInputs extends Omit<MessageContext, 'onSending'> {
  /**
   * May differ from the conversation on screen, so its ID is compared with the shown one before it
   * is used to stop a turn locally.
   */
  conversation: Conversation | null;
  /** Returns the ID of the conversation on screen, or null for a new chat. */
  shownConversationId(): string | null;
  sessionId: string | null;
  /** The ID of the command that the Stop button ends. */
  stoppableCommandId: string | null;
  actorControl: ActorControl | null;
  onLocalCommand(conversationId: string, commandId: string): void;
  /**
   * A rejection isn't final: the stop is then requested through the cloud.
   */
  cancelHostGeneration(commandId: string): Promise<void>;
}

/**
 * The stop that is under way. `cancelGeneration` creates it and sets `startedAt` at that moment,
 * so the logged duration counts from the click on Stop.
 */
interface Stop {
  commandId: string;
  conversationId: string;
  /** The `performance.now` time at which the message was sent. */
  startedAt: number;
}

/**
 * The phase alone isn't enough: a command that is still pending, or that holds the reserved
 * interrupt, has yet to run even when no turn is active.
 */
const hasFinished = (control: ActorControl, commandId: string) =>
  control.phase !== 'running' &&
  control.phase !== 'stopping' &&
  control.reserved_interrupt_command_id !== commandId &&
  !control.pending_command_ids.includes(commandId);

/** Returns functions that send messages to the conversation's agent, and stop its turns. */
export function useSendStopController(inputs: SendStopInputs) {
  const latest = useLatest(inputs);
  // One map for the lifetime of the component. It is changed in place, so recording a time doesn't
  // render anything.
  const [startTimes] = useState(() => new Map<string, number>());
  const [stop, setStop] = useState<Stop | null>(null);
  const { actorControl, stoppableCommandId } = inputs;

  useEffect(() => {
    if (!stop) return;
    const { commandId, conversationId, startedAt } = stop;
    // A missing control doesn't count as another chat, so the stop goes on while the control is
    // null.
    const isOtherChat = actorControl !== null && actorControl.conversation_id !== conversationId;
    if (stoppableCommandId === commandId && !isOtherChat) return;
    // Completion is logged only if the control of the same conversation confirms it. In the other
    // cases, such as a switch to another chat, the stop is dropped without a log entry.
    if (actorControl && !isOtherChat && hasFinished(actorControl, commandId)) {
      logSteeringLifecycle({
        stage: 'cancellation_complete',
        conversationId,
        commandId,
        revision: actorControl.revision,
        startedAt,
        durationScope: 'ui_stop_to_control_inactive',
        status: actorControl.phase,
        outcome: 'control_inactive',
      });
    }
    setStop(null);
  }, [stop, actorControl, stoppableCommandId]);

  const send = useCallback(
    (command: ActorCommand): Promise<AcceptedCommand> => {
      // Passed as a function so that `sendMessage` can read the current inputs at any point of a
      // send, not just those from its start.
      const getContext = () => ({
        ...latest(),
        onSending(id: string, commandId: string) {
          latest().onLocalCommand(id, commandId);
          // Stored by command ID, so that several commands can be timed at once. An entry stays
          // until `clearCommandTiming` removes it.
          startTimes.set(commandId, performance.now());
        },
      });
      return sendMessage(getContext, command);
    },
    [latest, startTimes],
  );

  const cancelGeneration = useCallback(async () => {
    const { accountId, conversation, sessionId, ...now } = latest();
    const { stoppableCommandId: commandId } = now;
    const conversationId = now.shownConversationId();
    if (!commandId) return;
    // Comes before `setStop`, so a stop that can't be requested never shows as under way.
    if (!conversationId || !accountId) throw new Error('Conversation identity is unavailable.');
    const newStop = { commandId, conversationId, startedAt: performance.now() };
    // Set before any request, so that `stoppingCommandId` reflects the click right away.
    setStop(newStop);
    logSteeringLifecycle({
      ...newStop,
      stage: 'stop_click',
      revision: now.actorControl?.revision ?? null,
      durationScope: 'ui_stop_click',
      status: 'requested',
    });
    // False while no conversation is loaded or a different one is on screen; the stop then goes
    // straight to the cloud.
    const isLocal =
      conversation?.id === conversationId &&
      canCancelThroughLocalRuntime({
        conversationOwnerId: conversation.user_id,
        accessRole: conversation.access_role,
        hostRuntimeId: conversation.host_runtime?.runtime_id,
        accountId,
        localSessionId: sessionId,
      });
    if (isLocal) {
      try {
        await now.cancelHostGeneration(commandId);
        // The cloud isn't asked as well. The stop stays in state until the effect above clears it.
        return;
      } catch (error) {
        console.warn(
          '[conversation-turn] Sidecar cancel failed; falling back to backend actor cancel:',
          error,
        );
      }
    }
    try {
      await cloudApi.cancelConversationActor(conversationId, accountId, commandId);
    } catch (error) {
      // Compares the object itself, so a late failure clears only its own stop and not a newer
      // one, even for the same command.
      setStop((current) => (current === newStop ? null : current));
      throw error;
    }
  }, [latest]);

  return {
    sendMessage: send,
    cancelGeneration,
    stoppingCommandId: stop?.commandId ?? null,
    commandStartedAt: useCallback((id: string) => startTimes.get(id), [startTimes]),
    clearCommandTiming: useCallback((id: string) => startTimes.delete(id), [startTimes]),
  };
}
