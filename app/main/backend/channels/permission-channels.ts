import { backendChannels } from '../../../shared/channels/backend';
import { toIpcFailure } from '../../../shared/ipc-failure';
import type { IpcResult } from '../../../shared/ipc-result';
import type { PermissionDecision } from '../../../shared/permission-prompt';
import type { ChannelRegistry } from '../../../shell';
import type { Backend } from '../backend';
import type { PermissionPrompts } from '../permission-prompts';
import { createFailureResult } from './channel-results';

export interface PermissionChannelOptions {
  getBackend: () => Backend | null;
  permissions: PermissionPrompts;
}

/** Forwards the user's answer to the agent. A prompt can be answered only once, unless delivering the answer failed. */
async function answerPermission(
  { permissions, getBackend }: PermissionChannelOptions,
  requestId: string,
  conversationId: string | undefined,
  decision: PermissionDecision,
): Promise<IpcResult<{ settled?: boolean }>> {
  const { broker, toolCallConversationOwners } = permissions;
  if (!requestId || decision?.requestId !== requestId) {
    return createFailureResult('Permission request identity mismatch');
  }
  // Reserves the prompt, so that it can't be answered again while this answer is being delivered.
  const result = broker.reserve(requestId, conversationId);
  if (result.status !== 'acquired') {
    return { success: true, settled: result.status === 'missing' };
  }
  const { reservation } = result;
  const { prompt, settleLocally } = reservation.claim;
  try {
    if (settleLocally) {
      await settleLocally(decision);
    } else {
      const backend = getBackend();
      if (!backend?.isReady()) {
        broker.release(reservation);
        return createFailureResult('Backend not ready');
      }
      await backend.respondToPermission(prompt.correlationId, decision);
      toolCallConversationOwners.delete(prompt.correlationId);
    }
    broker.commit(reservation);
    return { success: true };
  } catch (error) {
    // Makes the prompt answerable again. If the prompt no longer exists, forgets which conversation it belonged to.
    if (!broker.release(reservation)) toolCallConversationOwners.delete(prompt.correlationId);
    return toIpcFailure(error, 'Failed to answer permission request');
  }
}

/** Handles the window's requests to list and answer permission prompts. */
export function handlePermissionChannels(
  handle: ChannelRegistry['handle'],
  options: PermissionChannelOptions,
): void {
  const { permissions } = options;
  handle(backendChannels.getPermissionSnapshot, () => permissions.broker.snapshot());
  handle(backendChannels.respondToPermission, (_sender, requestId, conversationId, decision) =>
    answerPermission(options, requestId, conversationId ?? undefined, decision),
  );
  handle(backendChannels.registerToolCallOwner, (_sender, toolCallId, conversationId) => {
    if (!toolCallId || !conversationId) {
      return createFailureResult('toolCallId and conversationId are required');
    }
    permissions.toolCallConversationOwners.set(toolCallId, conversationId);
    return { success: true };
  });
}
