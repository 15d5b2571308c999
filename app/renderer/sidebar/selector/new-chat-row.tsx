/*
 * Renders the “New Chat” button of the sidebar. `getNewChatButtonState` supplies its accessible
 * name, which doubles as the reason in the hint while the button is disabled.
 */
import { SquarePen } from 'lucide-react';
import { DisabledControlHint, Icon } from '../../kit';
import type { Project } from '../../services/cloud/projects/project';
import { getNewChatButtonState } from './new-chat-button-state';

export function NewChatRow({
  project,
  onNewConversation,
}: {
  /**
   * Without a project the button stays enabled, and a click passes null to `onNewConversation`.
   */
  project: Project | null;
  onNewConversation(project: Project | null): void;
}) {
  const { label, isBlocked } = getNewChatButtonState(project);
  return (
    <DisabledControlHint
      reason={isBlocked ? label : undefined}
      className="disabled-control-hint--full"
    >
      <button
        type="button"
        aria-label={label}
        disabled={isBlocked}
        className="u-nav-row"
        onClick={() => onNewConversation(project)}
      >
        <Icon icon={SquarePen} />
        <span className="u-nav-row__text">New Chat</span>
      </button>
    </DisabledControlHint>
  );
}
