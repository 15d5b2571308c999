/*
 * Translates the actor's instructions into messages to a runtime: start a turn with its history,
 * steer a running turn or cancel it. A cancellation also starts a timer that calls back when it
 * runs out. The pending timers are the only state kept here, and `close` clears them.
 */
import type { PastTurn } from '../../runtime-link';
import type { RuntimeInstruction } from './actor';
import type { ActorStore } from './actor-store';
import type { ConnectedRuntime } from './runtime-sessions';
import { buildTurnHistory } from './turn-history';

/**
 * Limits the exchanges loaded for a start order. Notices about stopped subagents are added on top
 * of this number.
 */
const MAX_HISTORY_TURNS = 100;

/**
 * Starts no timer itself. `carryOut` adds one for a cancellation, while the runtime assigner calls
 * this directly with `interrupted` when a conversation leaves a runtime.
 */
export function sendStopOrder(
  runtime: ConnectedRuntime,
  conversationId: string,
  commandId: string,
  reason: 'canceled' | 'interrupted',
): void {
  runtime.send({
    type: 'turn.stop',
    conversation_id: conversationId,
    command_id: commandId,
    reason,
  });
}

/**
 * Sends orders to the runtimes, such as starting or stopping a turn. Calls `onStopTimeout` for turns that don't stop in
 * time.
 */
export function createAgentTurnController(
  store: Pick<ActorStore, 'exchangesBefore' | 'stoppedAgents'>,
  getParentConversationId: (conversationId: string) => string | null,
  isParticipant: (userId: string, conversationId: string) => boolean,
  stopTimeoutMs: number,
  onStopTimeout: (conversationId: string, commandId: string) => void,
) {
  const stopTimers = new Set<NodeJS.Timeout>();

  // The end of a turn does not clear its timer, so `onStopTimeout` must also accept a command that
  // has already ended.
  function startStopTimer(conversationId: string, commandId: string): void {
    const timer = setTimeout(() => {
      stopTimers.delete(timer);
      onStopTimeout(conversationId, commandId);
    }, stopTimeoutMs);
    stopTimers.add(timer);
  }

  // Returns an object to spread into a message. The field is absent, not false, while the author
  // is still a participant.
  const authorState = (authorId: string, conversationId: string) =>
    isParticipant(authorId, conversationId) ? {} : { author_has_left: true };

  /**
   * Creates messages that tell an agent which of its subagents the user has stopped. Otherwise, the agent could wait
   * for their results forever.
   */
  const stoppedAgents = (conversationId: string): PastTurn[] =>
    store.stoppedAgents(conversationId).map(({ id, title }) => ({
      command_id: `stopped:${id}`,
      prompt: `The user has stopped the subagent “${title}”. It will not send a result.`,
      answer: '',
      is_result: true,
    }));

  return {
    carryOut(runtime: ConnectedRuntime, conversationId: string, order: RuntimeInstruction): void {
      if (order.type === 'start') {
        const { record } = order;
        // A record without a sequence counts as 0. The same number limits the history below, which
        // holds only exchanges before this turn.
        const execution = record.execution_sequence ?? 0;
        const parent = getParentConversationId(conversationId);
        runtime.send({
          type: 'turn.start',
          command: record.command,
          user_message_id: record.user_message_id,
          assistant_message_id: record.assistant_message_id,
          execution_sequence: execution,
          history: [
            ...buildTurnHistory(
              store.exchangesBefore(conversationId, execution, MAX_HISTORY_TURNS),
            ),
            ...stoppedAgents(conversationId),
          ],
          ...(parent && { parent_conversation_id: parent }),
          ...authorState(record.command.author_id, conversationId),
        });
      } else if (order.type === 'steer') {
        // Two commands are involved: `command_id` names the turn that is already running, and
        // `command` carries the new message for it. No history is sent.
        runtime.send({
          type: 'turn.steer',
          conversation_id: conversationId,
          command_id: order.turnId,
          command: order.command,
          ...authorState(order.command.author_id, conversationId),
        });
      } else {
        // Every instruction other than `start` and `steer` ends up here, so a new type needs its
        // own branch above.
        sendStopOrder(runtime, conversationId, order.turnId, 'canceled');
        startStopTimer(conversationId, order.turnId);
      }
    },

    // Without this, a pending timer could still call `onStopTimeout` after the shutdown.
    close(): void {
      for (const timer of stopTimers) clearTimeout(timer);
    },
  };
}
