import type { PastTurn } from '../../runtime-link';
import type { RuntimeOrder } from './actor';
import type { ActorStore } from './actor-store';
import { buildTurnHistory } from './turn-history';
import type { ConnectedRuntime } from './runtime-sessions';

const MEMORY_TURNS = 100;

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

/** Hands the actors' orders to the runtimes, and watches that a turn told to stop ends in time. */
export function createRuntimeOrderSender(
  store: Pick<ActorStore, 'exchangesBefore' | 'stoppedAgents'>,
  parentOf: (conversationId: string) => string | null,
  takesPart: (userId: string, conversationId: string) => boolean,
  stopMs: number,
  onStopOverdue: (conversationId: string, commandId: string) => void,
) {
  const stopTimers = new Set<NodeJS.Timeout>();

  function expectEnd(conversationId: string, commandId: string): void {
    const timer = setTimeout(() => {
      stopTimers.delete(timer);
      onStopOverdue(conversationId, commandId);
    }, stopMs);
    stopTimers.add(timer);
  }

  const stateOfAuthor = (authorId: string, conversationId: string) =>
    takesPart(authorId, conversationId) ? {} : { author_has_left: true };

  /** Their answers would be awaited for ever: no message tells of them. */
  const stoppedAgents = (conversationId: string): PastTurn[] =>
    store.stoppedAgents(conversationId).map(({ id, title }) => ({
      command_id: `stopped:${id}`,
      prompt: `The user has stopped “${title}”: no answer will come.`,
      answer: '',
      is_result: true,
    }));

  return {
    carryOut(runtime: ConnectedRuntime, conversationId: string, order: RuntimeOrder): void {
      if (order.type === 'start') {
        const { record } = order;
        const execution = record.execution_sequence ?? 0;
        const parent = parentOf(conversationId);
        runtime.send({
          type: 'turn.start',
          command: record.command,
          user_message_id: record.user_message_id,
          assistant_message_id: record.assistant_message_id,
          execution_sequence: execution,
          history: [
            ...buildTurnHistory(store.exchangesBefore(conversationId, execution, MEMORY_TURNS)),
            ...stoppedAgents(conversationId),
          ],
          ...(parent && { parent_conversation_id: parent }),
          ...stateOfAuthor(record.command.author_id, conversationId),
        });
      } else if (order.type === 'steer') {
        runtime.send({
          type: 'turn.steer',
          conversation_id: conversationId,
          command_id: order.turnId,
          command: order.command,
          ...stateOfAuthor(order.command.author_id, conversationId),
        });
      } else {
        sendStopOrder(runtime, conversationId, order.turnId, 'canceled');
        expectEnd(conversationId, order.turnId);
      }
    },

    close(): void {
      for (const timer of stopTimers) clearTimeout(timer);
    },
  };
}
