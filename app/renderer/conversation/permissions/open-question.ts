import type {
  PermissionChoice,
  PermissionDecision,
  PermissionPrompt,
} from '../../../shared/permission-prompt';

/**
 * Selects the open question to show in a conversation. With `fallBackToFirst`, it may belong to another conversation.
 */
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

/** Whether the composer stays available because a collaborator or a subagent needs the permission. */
export const leavesComposer = ({ askedBy, delegatedTitle }: PermissionPrompt): boolean =>
  askedBy !== undefined || delegatedTitle !== undefined;

export const permissionDecisionFromChoice = (
  { requestId }: PermissionPrompt,
  { behavior, label, choiceId }: PermissionChoice,
): PermissionDecision => ({ requestId, allowed: behavior === 'allow', reason: label, choiceId });

export const DENY_LABEL = "Don't allow";
/** Identifies the refusal among the choices. */
export const DENY_ID = 'deny';

export const permissionDenial = ({ requestId }: PermissionPrompt): PermissionDecision => ({
  requestId,
  allowed: false,
  reason: DENY_LABEL,
  choiceId: '',
});
