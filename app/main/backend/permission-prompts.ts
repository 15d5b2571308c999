import { PermissionBroker } from 'vostrel-sidecar-runtime/services/permission-broker';
import { backendChannels } from '../../shared/channels/backend';
import type { PermissionDecision, PermissionPrompt } from '../../shared/permission-prompt';
import { sendToRenderer, type WindowGetter } from '../window/send-to-renderer';

interface AnsweringBackend {
  isReady(): boolean;
  respondToPermission(correlationId: string, decision: PermissionDecision): Promise<void>;
}

/** The open permission prompts of all agents. */
export interface PermissionPrompts {
  broker: PermissionBroker<PermissionPrompt, PermissionDecision>;
  /** Maps the ID of each tool call and permission prompt to the ID of its conversation. */
  toolCallConversationOwners: Map<string, string>;
  addRuntimePrompt(prompt: PermissionPrompt): void;
  /** Denies all open permission prompts, and waits until the agent runtime has received the answers. */
  refuseAll(backend: AnsweringBackend | null): Promise<void>;
}

/**
 * Asks the user to allow one action of the main process. If the signal is aborted, removes the prompt and resolves to
 * false.
 */
export const askUser = (
  broker: PermissionPrompts['broker'],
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

/** Creates the list of open permission prompts, and sends it to the window after each change. */
export function createPermissionPrompts(getMainWindow: WindowGetter): PermissionPrompts {
  const broker = new PermissionBroker<PermissionPrompt, PermissionDecision>();
  const toolCallConversationOwners = new Map<string, string>();
  broker.subscribe((snapshot) => {
    sendToRenderer(getMainWindow(), backendChannels.onPermissionSnapshot, snapshot);
  });
  return {
    broker,
    toolCallConversationOwners,
    addRuntimePrompt(prompt) {
      // If the permission prompt has no conversation ID, looks up the conversation of its tool call.
      const conversationId =
        prompt.conversationId || toolCallConversationOwners.get(prompt.correlationId);
      broker.add({ ...prompt, ...(conversationId && { conversationId }) });
    },
    async refuseAll(backend) {
      const deliveries = broker.cancelAll().map(async ({ prompt, settleLocally }) => {
        const { requestId, correlationId } = prompt;
        const decision = { requestId, allowed: false, reason: 'app_shutdown', choiceId: '' };
        // If the main process created this prompt itself, it handles the decision here. Otherwise, the decision is sent
        // to the agent runtime.
        if (settleLocally) await settleLocally(decision);
        else if (backend?.isReady()) await backend.respondToPermission(correlationId, decision);
      });
      await Promise.allSettled(deliveries);
    },
  };
}
