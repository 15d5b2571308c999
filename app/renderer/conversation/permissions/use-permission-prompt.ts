/*
 * Picks the request to show from those still open and hands out the function that answers it. An
 * answered request is hidden locally by its ID, without waiting for a new snapshot. An
 * unsuccessful response becomes a thrown error, so a failed answer leaves the request open.
 */
import { useCallback, useState } from 'react';
import type { PermissionDecision, PermissionPrompt } from '../../../shared/permission-prompt';
import { selectPermissionPrompt } from './open-question';
import { getPermissionRequestStore, usePermissionRequests } from './use-open-questions';

const NONE: PermissionPrompt[] = [];

/**
 * Throws both when answering isn't supported and when the response reports a failure, so callers
 * need only one error path.
 */
async function respond(prompt: PermissionPrompt, decision: PermissionDecision): Promise<void> {
  const source = getPermissionRequestStore();
  if (!source?.respondToPermission) {
    throw new Error('Permission responses are not available in this environment');
  }
  const { requestId, conversationId } = prompt;
  const response = await source.respondToPermission(requestId, conversationId, decision);
  if (!response.success) throw new Error(response.error || 'Failed to answer permission request');
}

/** Returns the permission request to show for a conversation, and a function that answers it. */
export function usePermissionPrompt(
  conversationId: string | null,
  { allowsOtherConversations = false } = {},
) {
  const prompts = usePermissionRequests() ?? NONE;
  const [answeredId, setAnsweredId] = useState<string | null>(null);
  const [hasAnswered, setHasAnswered] = useState(false);
  const open = prompts.filter(({ requestId }) => requestId !== answeredId);
  const respondToPermission = useCallback(
    async (prompt: PermissionPrompt, decision: PermissionDecision) => {
      // Set before the answer is sent and not reset on failure. While the request stays open,
      // `isPermissionAnswered` is false anyway.
      setHasAnswered(true);
      await respond(prompt, decision);
      // Reached only after success, because a failed answer must keep the request visible for
      // another try.
      setAnsweredId(prompt.requestId);
    },
    [],
  );
  const pendingPermissionPrompt = selectPermissionPrompt(
    open,
    conversationId,
    allowsOtherConversations,
  );
  return {
    pendingPermissionPrompt,
    /**
     * Whether the user has answered every permission request, even if the agent hasn't received the last answer yet.
     */
    isPermissionAnswered: hasAnswered && pendingPermissionPrompt === null,
    respondToPermission,
  };
}
