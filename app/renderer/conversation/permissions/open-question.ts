import type {
  PermissionChoice,
  PermissionDecision,
  PermissionPrompt,
} from '../../../shared/permission-prompt';

/**
 * Selects the permission request to show in a conversation. With `allowsOtherConversations`, this can be a request from
 * another conversation.
 */
export function selectPermissionPrompt(
  prompts: readonly PermissionPrompt[],
  conversationId: string | null,
  allowsOtherConversations = false,
): PermissionPrompt | null {
  const own = conversationId
    ? (prompts.find((prompt) => prompt.conversationId === conversationId) ??
      prompts.find((prompt) => !prompt.conversationId))
    : undefined;
  return own ?? ((allowsOtherConversations && prompts[0]) || null);
}

/**
 * Whether the composer stays visible during a permission request. It does if the request comes from a collaborator or
 * a subagent.
 */
export const isRequestFromCollaboratorOrSubagent = ({
  askedBy,
  delegatedTitle,
}: PermissionPrompt): boolean => askedBy !== undefined || delegatedTitle !== undefined;

export const permissionDecisionFromChoice = (
  { requestId }: PermissionPrompt,
  { behavior, label, choiceId }: PermissionChoice,
): PermissionDecision => ({ requestId, allowed: behavior === 'allow', reason: label, choiceId });

export const DENY_LABEL = "Don't allow";
/** The ID of the button that denies the permission. */
export const DENY_ID = 'deny';

export const createPermissionDenial = ({ requestId }: PermissionPrompt): PermissionDecision => ({
  requestId,
  allowed: false,
  reason: DENY_LABEL,
  choiceId: '',
});
