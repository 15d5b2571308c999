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

/** Asks the user about one thing that this process is to do; withdrawn when the signal ends. */
export const askUser = (
  broker: Permissions['broker'],
  prompt: PermissionPrompt,
  signal: AbortSignal,
): Promise<boolean> =>
  new Promise((resolve) => {
    const { requestId, conversationId } = prompt;
    const withdraw = () => {
      broker.claim(requestId, conversationId);
      resolve(false);
    };
    const settle = (decision: PermissionDecision) => {
      signal.removeEventListener('abort', withdraw);
      const { allowed, choiceId } = decision;
      resolve(decision.requestId === requestId && allowed === true && choiceId === 'allow_once');
    };
    if (signal.aborted || !broker.add(prompt, settle)) resolve(false);
    else signal.addEventListener('abort', withdraw, { once: true });
  });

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
