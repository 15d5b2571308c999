import { localRuntime } from '../../services/platform/main-process';
import { probeSubmissionOutcome } from '../actor/probe-submission-outcome';
import type { ConversationBootstrapCache } from '../thread/chat-thread';
import { PendingPrompts } from './pending-prompts';

const ofAccounts = new WeakMap<ConversationBootstrapCache, PendingPrompts>();

/** One for each account, whichever of its chats is on screen. */
export function pendingPromptsOf(cache: ConversationBootstrapCache): PendingPrompts {
  const known = ofAccounts.get(cache);
  if (known) return known;
  const prompts = new PendingPrompts({
    cache,
    probe: probeSubmissionOutcome,
    settlePromptSubmission: async (conversationId, commandId) =>
      localRuntime()?.sidecar.settlePromptSubmission(conversationId, commandId),
  });
  ofAccounts.set(cache, prompts);
  return prompts;
}
