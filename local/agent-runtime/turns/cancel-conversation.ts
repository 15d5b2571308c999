import type { AgentRuntime } from '../agent-runtime';
import { CloudRefusal } from '../cloud/cloud-requests';
import { RuntimeFailure } from '../runtime-failure';

/**
 * Stops a turn immediately if it runs in this process. Also tells the cloud service, because the turn may run elsewhere
 * or still be waiting.
 */
export async function cancelConversation(
  { turns, requests, credentials }: Pick<AgentRuntime, 'turns' | 'requests' | 'credentials'>,
  conversationId: string,
  targetCommandId: string,
): Promise<{ cancelledToolCalls: number }> {
  const stopped = turns.cancel(conversationId, targetCommandId);
  const target = targetCommandId || stopped?.commandId;
  if (!target) return { cancelledToolCalls: 0 };
  const cancellation = requests.json({
    method: 'POST',
    path: `/agents/conversation-actors/${encodeURIComponent(conversationId)}/commands`,
    body: {
      command: {
        command_id: `cancel:${crypto.randomUUID()}`,
        conversation_id: conversationId,
        kind: 'cancel',
        author_id: credentials.current.accountId,
        content: '',
        created_at: new Date().toISOString(),
        target_command_id: target,
        metadata: {},
      },
    },
  });
  await cancellation.catch((error: unknown) => {
    // Ignores the error if the turn was already stopped in this process. The cloud service will learn this from the
    // turn's last report.
    if (stopped) return;
    if (error instanceof CloudRefusal) {
      throw new RuntimeFailure('failed_precondition', 'sidecar_backend_request_rejected');
    }
    throw new RuntimeFailure('unavailable', 'sidecar_backend_unavailable', 'transient_retryable');
  });
  return { cancelledToolCalls: stopped?.calls ?? 0 };
}
