import type {
  PermissionChoice,
  PermissionDecision,
  PermissionPrompt,
} from '../../../shared/permission-prompt';

/** Which of the agents' open questions a screen asks, and what the user's choice says to it. */
export function selectPermissionPrompt(
  prompts: readonly PermissionPrompt[],
  conversationId: string | null,
  fallBackToFirst = false,
): PermissionPrompt | null {
  const own = conversationId
    ? (prompts.find((prompt) => prompt.conversationId === conversationId) ??
      prompts.find((prompt) => !prompt.conversationId))
    : undefined;
  return own ?? ((fallBackToFirst && prompts[0]) || null);
}

/** What somebody else wants, or an agent beside the chat, keeps the user from no work of their own. */
export const leavesComposer = ({ askedBy, delegatedTitle }: PermissionPrompt): boolean =>
  askedBy !== undefined || delegatedTitle !== undefined;

export const permissionDecisionFromChoice = (
  { requestId }: PermissionPrompt,
  { behavior, label, choiceId }: PermissionChoice,
): PermissionDecision => ({ requestId, allowed: behavior === 'allow', reason: label, choiceId });

export const DENY_LABEL = "Don't allow";
/** Stands for the refusal among the ids of the choices. */
export const DENY_ID = 'deny';

export const permissionDenial = ({ requestId }: PermissionPrompt): PermissionDecision => ({
  requestId,
  allowed: false,
  reason: DENY_LABEL,
  choiceId: '',
});
