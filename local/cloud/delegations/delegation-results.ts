import type { CloudContext } from '../service-module';
import { type ConversationActors, getRequestTurnId } from '../conversation-actor';
import { type Delegation, type DelegationStore, getResultCommandId } from './delegation-store';

const AGAIN_MS = 10_000;

const hasResult = ({ state, is_unwanted }: Delegation) =>
  !is_unwanted && (state === 'processed' || state === 'failed' || state === 'interrupted');

function textOf({ state, answer, error }: Delegation): string {
  const text = state === 'processed' ? answer : (error ?? answer);
  return text?.trim() || 'The agent ended without an answer.';
}

/** Brings what delegated agents found to those who asked for it, also after a restart. */
export function createDelegationResultSender(
  context: Pick<CloudContext, 'conversationRole' | 'now'>,
  store: Pick<DelegationStore, 'ofChild' | 'untold'>,
  actors: Pick<ConversationActors, 'accept' | 'authorOfTurn' | 'command' | 'onEnded'>,
) {
  const timers = new Set<NodeJS.Timeout>();

  async function tellParent(childId: string): Promise<void> {
    const delegation = store.ofChild(childId);
    if (!delegation || !hasResult(delegation)) return;
    const { id, parent_id, request_turn_id, title, state, model_selection } = delegation;
    const author_id = actors.authorOfTurn(childId, delegation.command_id);
    // Whoever has left the chat since begins nothing in it any more.
    if (!delegation.author_had_left && !context.conversationRole(author_id, parent_id)) return;
    const turn = actors.command(parent_id, request_turn_id);
    await actors.accept({
      command_id: getResultCommandId(id),
      conversation_id: parent_id,
      kind: 'send',
      author_id,
      content: textOf(delegation),
      created_at: new Date(context.now()).toISOString(),
      metadata: {
        actor_origin: 'delegation_completion',
        ...(turn && { request_turn_id: getRequestTurnId(turn) }),
        delegation: { title, failed: state !== 'processed' },
        ...(model_selection && { model_selection: JSON.parse(model_selection) }),
      },
    });
  }

  function tell(childId: string): void {
    tellParent(childId).catch((error: { status?: number }) => {
      // It was told already, or the parent is gone.
      if (error.status && error.status < 500) return;
      console.error('[cloud] The result of delegated work could not be stored:', error);
      const timer = setTimeout(() => {
        timers.delete(timer);
        tell(childId);
      }, AGAIN_MS);
      timers.add(timer);
    });
  }

  actors.onEnded(tell);
  for (const childId of store.untold()) tell(childId);

  return {
    close(): void {
      for (const timer of timers) clearTimeout(timer);
    },
  };
}
