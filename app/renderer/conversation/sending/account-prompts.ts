/*
 * Creates one `PendingPrompts` for each bootstrap cache object and returns the same one on later
 * calls.
 */
import { getAgentRuntimeApi } from '../../services/platform/main-process';
import { probeSubmissionOutcome } from '../actor/probe-submission-outcome';
import type { ConversationBootstrapCache } from '../thread/chat-thread';
import { PendingPrompts } from './pending-prompts';

/**
 * The weak key lets an entry be freed together with its cache, even though the stored prompts
 * refer to that cache.
 */
const promptsByCache = new WeakMap<ConversationBootstrapCache, PendingPrompts>();

/** Returns the pending prompts of an account, which all of its chats share. */
export function getPendingPrompts(cache: ConversationBootstrapCache): PendingPrompts {
  const existing = promptsByCache.get(cache);
  if (existing) return existing;
  const prompts = new PendingPrompts({
    cache,
    probe: probeSubmissionOutcome,
    // Looks up the runtime API at each call. Without one, the promise resolves to undefined.
    settlePromptSubmission: async (conversationId, commandId) =>
      getAgentRuntimeApi()?.sidecar.settlePromptSubmission(conversationId, commandId),
  });
  promptsByCache.set(cache, prompts);
  return prompts;
}
