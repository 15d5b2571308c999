import { runtimeHandoffClient } from './runtime-handoff-client';

const REMOVED = 'Remove chat?\nThis will permanently remove this chat.';
/** What goes with a chat whose work is in the cloud. */
export const SANDBOX_WARNING =
  'This will permanently delete the VM container and all data stored in it. We recommend using “Work locally” to transfer your project to your computer before deleting. This action cannot be undone.';

/** Whether the chat has a machine of its own in the cloud. */
export async function hasActiveRuntimeHandoff(conversationId: string): Promise<boolean> {
  const status = await runtimeHandoffClient.getStatus(conversationId);
  return status !== null && status.phase !== 'idle';
}

/** What goes with a chat is asked first: work in the cloud would go as well. */
export async function removeChatConfirmText(conversationId: string): Promise<string> {
  const hasSandbox = await hasActiveRuntimeHandoff(conversationId);
  return `${REMOVED} ${hasSandbox ? SANDBOX_WARNING : 'This action cannot be undone.'}`;
}
