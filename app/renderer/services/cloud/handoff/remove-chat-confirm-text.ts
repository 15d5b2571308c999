import { runtimeHandoffClient } from './runtime-handoff-client';

const REMOVED = 'Remove chat?\nThis will permanently remove this chat.';
const FINAL = 'This action cannot be undone.';
const WITH_SANDBOX =
  'This will permanently delete the VM container and all data stored in it. We recommend using “Work locally” to transfer your project to your computer before deleting.';

/** What goes with a chat is asked first: work in the cloud would go as well. */
export async function removeChatConfirmText(conversationId: string): Promise<string> {
  const status = await runtimeHandoffClient.getStatus(conversationId);
  const hasSandbox = status !== null && status.phase !== 'idle';
  return [REMOVED, ...(hasSandbox ? [WITH_SANDBOX] : []), FINAL].join(' ');
}
