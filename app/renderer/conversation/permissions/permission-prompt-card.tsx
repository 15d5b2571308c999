/*
 * Maps a permission request to the card's texts and buttons. Allowing choices keep their order and
 * report through `onSelect`, while refusal comes last and goes through `onDeny`.
 */
import type { PermissionChoice, PermissionPrompt } from '../../../shared/permission-prompt';
import { DENY_ID, DENY_LABEL } from './open-question';
import { type CardAction, PermissionRequestCard } from './permission-request-card';

interface PermissionPromptCardProps {
  prompt: PermissionPrompt;
  selectedChoiceId?: string | null;
  onSelect(choice: PermissionChoice): void;
  onDeny(): void;
}

/** One button for each way to allow it, and one to refuse. */
export function PermissionPromptCard({
  prompt: { command, description, reason, choices },
  selectedChoiceId = null,
  onSelect,
  onDeny,
}: PermissionPromptCardProps) {
  // Only the selected choice is disabled; the other buttons stay clickable.
  const allowed = choices
    .filter(({ behavior }) => behavior === 'allow')
    .map(
      (choice): CardAction => ({
        id: choice.choiceId,
        label: choice.label,
        disabled: choice.choiceId === selectedChoiceId,
        onClick: () => onSelect(choice),
      }),
    );
  // Exists even if the request offers no deny choice. An empty label also falls back to the
  // default, because `||` is used.
  const deny: CardAction = {
    id: DENY_ID,
    label: choices.find(({ behavior }) => behavior === 'deny')?.label || DENY_LABEL,
    tone: 'danger',
    disabled: selectedChoiceId === DENY_ID,
    onClick: onDeny,
  };
  return (
    <PermissionRequestCard
      command={command || description}
      reason={reason || description}
      actions={[...allowed, deny]}
    />
  );
}
