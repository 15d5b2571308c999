import { showMessageIfSlow } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { mayHaveRunningAgents, RUNNING_AGENTS_WARNING } from '../../services/running-agents';

const NOTICE_DELAY_MS = 300;

export type Confirm = (message: string, confirmLabel: string) => Promise<boolean>;

interface ArchiveConsent {
  /** Whether the user has agreed that archiving the chats stops the agents that are working in them. */
  allowsStoppingAgents: boolean;
}

/** Asks the user for confirmation if agents may be running in the chats. Returns null if the user cancels. */
async function confirmIfAgentsAreRunning(
  chats: readonly Pick<Conversation, 'id'>[],
  confirm: Confirm,
): Promise<ArchiveConsent | null> {
  const mayStopAgents = await showMessageIfSlow(
    'Checking for running agents…',
    mayHaveRunningAgents(chats),
    NOTICE_DELAY_MS,
  );
  if (!mayStopAgents) return { allowsStoppingAgents: false };
  const isOne = chats.length === 1;
  const question = isOne
    ? 'Archive 1 chat?\nThis will archive this chat. You can find it later in your archived chats.'
    : `Archive ${chats.length} chats?\nThis will archive these chats. You can find them later in your archived chats.`;
  const isConfirmed = await confirm(
    `${question} ${RUNNING_AGENTS_WARNING}`,
    isOne ? 'Archive' : 'Archive all',
  );
  return isConfirmed ? { allowsStoppingAgents: true } : null;
}

/**
 * Returns whether the chat may still be archived. Returns false if an agent has started to work there and the user
 * hasn't agreed to stop agents.
 */
export const isArchivingCoveredByConsent = async (
  { allowsStoppingAgents }: ArchiveConsent,
  conversationId: string,
): Promise<boolean> =>
  allowsStoppingAgents || !(await mayHaveRunningAgents([{ id: conversationId }]));

const openQuestions = new Set<string>();

/**
 * Asks the user before archiving chats in which agents may be working, because that stops the agents. Returns null if
 * the user cancels, or if a dialog for the same chats is already open.
 */
export async function askForArchiveConsent(
  chats: readonly Pick<Conversation, 'id'>[],
  confirm: Confirm,
): Promise<ArchiveConsent | null> {
  const key = chats.map(({ id }) => id).join(' ');
  if (openQuestions.has(key)) return null;
  openQuestions.add(key);
  return confirmIfAgentsAreRunning(chats, confirm).finally(() => openQuestions.delete(key));
}
