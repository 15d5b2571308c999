import { PermissionBroker } from 'vostrel-sidecar-runtime/services/permission-broker';
import { backendChannels } from '../../shared/channels/backend';
import type { PermissionDecision, PermissionPrompt } from '../../shared/permission-prompt';
import { sendToRenderer, type WindowGetter } from '../window/send-to-renderer';

interface AnsweringBackend {
  isReady(): boolean;
  respondToPermission(correlationId: string, decision: PermissionDecision): Promise<void>;
}

/** All that agents want to be allowed, for the life of the main process. */
export interface Permissions {
  broker: PermissionBroker<PermissionPrompt, PermissionDecision>;
  /** By tool call, or by the correlation id of a prompt: the conversation it belongs to. */
  toolCallConversationOwners: Map<string, string>;
  addRuntimePrompt(prompt: PermissionPrompt): void;
  /** Refuses all that is open, and waits until the runtime has heard it. */
  refuseAll(backend: AnsweringBackend | null): Promise<void>;
}

export function createPermissions(getMainWindow: WindowGetter): Permissions {
  const broker = new PermissionBroker<PermissionPrompt, PermissionDecision>();
  const toolCallConversationOwners = new Map<string, string>();
  broker.subscribe((snapshot) => {
    sendToRenderer(getMainWindow(), backendChannels.onPermissionSnapshot, snapshot);
  });
  return {
    broker,
    toolCallConversationOwners,
    addRuntimePrompt(prompt) {
      const conversationId =
        prompt.conversationId || toolCallConversationOwners.get(prompt.correlationId);
      broker.add({ ...prompt, ...(conversationId && { conversationId }) });
    },
    async refuseAll(backend) {
      const answers = broker.cancelAll().map(async ({ prompt, settleLocally }) => {
        const { requestId, correlationId } = prompt;
        const decision = { requestId, allowed: false, reason: 'app_shutdown', choiceId: '' };
        if (settleLocally) await settleLocally(decision);
        else if (backend?.isReady()) await backend.respondToPermission(correlationId, decision);
      });
      await Promise.allSettled(answers);
    },
  };
}
