/*
 * Tracks which answer to a permission request is selected while it is sent. Both handlers build a
 * decision and pass it to `sendDecision`, which records the selection first and then waits for the
 * response. A failure clears the selection and reports a message; a success keeps it, so the
 * answer stays selected until another request is shown.
 */
import { useState } from 'react';
import type {
  PermissionChoice,
  PermissionDecision,
  PermissionPrompt,
} from '../../../shared/permission-prompt';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { createPermissionDenial, DENY_ID, permissionDecisionFromChoice } from './open-question';

interface PermissionChoiceInputs {
  pendingPermissionPrompt: PermissionPrompt | null;
  conversationId: string | null;
  respondToPermission(prompt: PermissionPrompt, decision: PermissionDecision): Promise<void>;
  /** Called with an error message, or with null to hide the last one. */
  onError(message: string | null): void;
}

/** Sends the user's answer to a permission request, and returns which answer is being sent. */
export function usePermissionChoice({
  pendingPermissionPrompt: prompt,
  conversationId,
  respondToPermission,
  onError,
}: PermissionChoiceInputs) {
  // Ties a selection to one request in one conversation, so a choice made for an earlier request
  // doesn't mark a button of the next one.
  const requestKey = prompt && `${conversationId} ${prompt.requestId}`;
  const [selection, setSelection] = useState<{ requestKey: string; choiceId: string } | null>(null);
  const sendDecision = async (choiceId: string, decision: PermissionDecision) => {
    if (!prompt || !requestKey) return;
    const newSelection = { requestKey, choiceId };
    setSelection(newSelection);
    onError(null);
    try {
      await respondToPermission(prompt, decision);
    } catch (error) {
      // Compares by identity, so a late failure can't clear a newer selection, even one with the
      // same choice.
      setSelection((current) => (current === newSelection ? null : current));
      onError(getFailureMessage(error, 'Failed to answer permission request'));
    }
  };
  const isForThisRequest = selection !== null && selection.requestKey === requestKey;
  return {
    selectedPermissionChoiceId: isForThisRequest ? selection.choiceId : null,
    async handlePermissionChoice(choice: PermissionChoice) {
      if (prompt) await sendDecision(choice.choiceId, permissionDecisionFromChoice(prompt, choice));
    },
    async handlePermissionDeny() {
      if (prompt) await sendDecision(DENY_ID, createPermissionDenial(prompt));
    },
  };
}
