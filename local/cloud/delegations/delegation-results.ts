import { type ConversationActors, getIdOfFirstAnswerToPrompt } from '../conversation-actor';
import type { CloudContext } from '../service-module';
import { type Delegation, getResultCommandId, type SubagentStore } from './delegation-store';

const RETRY_DELAY_MS = 10_000;

const hasResult = ({ state, is_unwanted }: Delegation) =>
  !is_unwanted && (state === 'processed' || state === 'failed' || state === 'interrupted');

function resultText({ state, answer, error }: Delegation): string {
  const text = state === 'processed' ? answer : (error ?? answer);
  return text?.trim() || 'The subagent ended without a result.';
}

/** Sends the results of subagents to the conversations that started them, even after a restart. */
export function createSubagentResultSender(
  context: Pick<CloudContext, 'conversationRole' | 'now'>,
  store: Pick<SubagentStore, 'ofChild' | 'unsentResults'>,
  actors: Pick<ConversationActors, 'accept' | 'authorOfTurn' | 'command' | 'onEnded'>,
) {
  const timers = new Set<NodeJS.Timeout>();
  let isClosed = false;

  async function sendResult(childId: string): Promise<void> {
    const delegation = store.ofChild(childId);
    if (!delegation || !hasResult(delegation)) return;
    const { id, parent_id, request_turn_id, title, state, model_selection } = delegation;
    const author_id = actors.authorOfTurn(childId, delegation.command_id);
    // Discards the subagent's result if the subagent worked for a user who has left the chat since the work began.
    if (!delegation.author_had_left && !context.conversationRole(author_id, parent_id)) return;
    const turn = actors.command(parent_id, request_turn_id);
    await actors.accept({
      command_id: getResultCommandId(id),
      conversation_id: parent_id,
      kind: 'send',
      author_id,
      content: resultText(delegation),
      created_at: new Date(context.now()).toISOString(),
      metadata: {
        actor_origin: 'delegation_completion',
        ...(turn && { request_turn_id: getIdOfFirstAnswerToPrompt(turn) }),
        delegation: { title, failed: state !== 'processed' },
        ...(model_selection && { model_selection: JSON.parse(model_selection) }),
      },
    });
  }

  function sendResultWithRetries(childId: string): void {
    sendResult(childId).catch((error: { status?: number }) => {
      // A 4xx response is final: the result was already sent, or the parent conversation was deleted. Don't retry.
      if (error.status && error.status < 500) return;
      // After the next start, the service sends the result again.
      if (isClosed) return;
      console.error('[cloud] The result of a subagent could not be stored:', error);
      const timer = setTimeout(() => {
        timers.delete(timer);
        sendResultWithRetries(childId);
      }, RETRY_DELAY_MS);
      timers.add(timer);
    });
  }

  actors.onEnded(sendResultWithRetries);
  for (const childId of store.unsentResults()) sendResultWithRetries(childId);

  return {
    close(): void {
      isClosed = true;
      for (const timer of timers) clearTimeout(timer);
    },
  };
}
