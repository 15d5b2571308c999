/*
 * Connects the window's conversation requests to the backend and the host command service. Prompts
 * go straight to the command service, while warming up a conversation, changing its permission
 * mode and canceling a turn first need a ready backend. The backend is looked up again for each of
 * these requests, because it can be missing at one moment and ready at the next.
 */
import { sidecarChannels } from '../../../shared/channels/backend';
import { PERMISSION_MODES } from '../../../shared/permission-mode';
import type { ChannelRegistry } from '../../../shell';
import type { Backend } from '../backend';
import type { HostCommandService } from '../prompts/host-command-service';
import type { PromptContextService } from '../prompts/prompt-context-service';
import { attempt, createFailureResult, getReadyBackend, NOT_READY } from './channel-results';

export interface ConversationChannelOptions {
  getBackend: () => Backend | null;
  /** Immediately retries all failed connections that agents need. */
  recover: () => Promise<void>;
  hostCommands: HostCommandService;
  promptContextService: Pick<PromptContextService, 'prefetch'>;
}

/** Handles the window's requests about a conversation, such as sending a prompt or canceling a turn. */
export function handleConversationChannels(
  handle: ChannelRegistry['handle'],
  { getBackend, recover, hostCommands, promptContextService }: ConversationChannelOptions,
): void {
  handle(sidecarChannels.recoverRuntime, () => attempt(recover, 'Failed to recover runtime'));
  handle(sidecarChannels.submitPrompt, (_sender, payload) => hostCommands.submitPrompt(payload));
  handle(sidecarChannels.settlePromptSubmission, (_sender, ids) => {
    // Null, undefined and blank ids all end up as an empty string and fail the check below: ' a1 '
    // becomes 'a1', while '  ' is refused.
    const conversationId = String(ids?.conversationId ?? '').trim();
    const clientMessageId = String(ids?.clientMessageId ?? '').trim();
    if (!conversationId || !clientMessageId) return { success: false };
    hostCommands.settlePrompt(conversationId, clientMessageId);
    return { success: true };
  });
  handle(sidecarChannels.prepareConversation, async (_sender, rawId, gitUpdatedAt) => {
    const conversationId = typeof rawId === 'string' ? rawId.trim() : '';
    const backend = getReadyBackend(getBackend());
    if (!conversationId || !backend) return { success: false };
    // The prefetch isn't awaited, so the warm-up below starts without waiting for its result.
    promptContextService.prefetch(conversationId, gitUpdatedAt);
    try {
      await backend.prepareSidecarConversation(conversationId);
      return { success: true };
    } catch (error) {
      // A failed warm-up is logged at debug level with the error's name, not its message, and the
      // window gets a failure without a reason.
      console.debug('[prepare-conversation] Sidecar warm-up skipped', {
        conversationId,
        failure: error instanceof Error ? error.name : typeof error,
      });
      return { success: false };
    }
  });
  handle(sidecarChannels.updatePermissionMode, async (_sender, request) => {
    // A missing request becomes an empty object here, so it ends in the validation failure below
    // instead of throwing.
    const { permissionMode } = request ?? {};
    const conversationId = String(request?.conversationId ?? '').trim();
    // An unknown mode is refused like a missing one, before the backend is looked up.
    if (!conversationId || !PERMISSION_MODES.includes(permissionMode)) {
      return createFailureResult('conversationId and permissionMode are required');
    }
    const backend = getReadyBackend(getBackend());
    // NOT_READY marks this failure as retryable, which sets it apart from the invalid request
    // above.
    if (!backend) return createFailureResult('Backend not ready', NOT_READY);
    return attempt(
      () => backend.updateSidecarPermissionMode(conversationId, permissionMode),
      'Failed to update live permission mode',
    );
  });
  handle(sidecarChannels.cancelConversation, async (_sender, conversationId, targetCommandId) => {
    if (!getReadyBackend(getBackend())) return createFailureResult('Backend not ready');
    return attempt(
      () => hostCommands.cancelConversation(conversationId, targetCommandId),
      'Failed to cancel conversation',
    );
  });
}
