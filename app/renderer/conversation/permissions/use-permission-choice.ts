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
  const question = prompt && `${conversationId} ${prompt.requestId}`;
  const [selected, setSelected] = useState<{ question: string; choiceId: string } | null>(null);

  const answer = async (choiceId: string, decision: PermissionDecision) => {
    if (!prompt || !question) return;
    const selection = { question, choiceId };
    setSelected(selection);
    onError(null);
    try {
      await respondToPermission(prompt, decision);
    } catch (error) {
      setSelected((current) => (current === selection ? null : current));
      onError(getFailureMessage(error, 'Failed to answer permission request'));
    }
  };

  return {
    selectedPermissionChoiceId:
      selected?.question === question ? (selected?.choiceId ?? null) : null,
    async handlePermissionChoice(choice: PermissionChoice) {
      if (prompt) await answer(choice.choiceId, permissionDecisionFromChoice(prompt, choice));
    },
    async handlePermissionDeny() {
      if (prompt) await answer(DENY_ID, createPermissionDenial(prompt));
    },
  };
}
