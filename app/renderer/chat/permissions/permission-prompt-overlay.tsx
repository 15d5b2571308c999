import { useEffect, useState } from 'react';
import { showInvisibleCharacters } from '../../../../base/common/invisible-characters';
import { usePermissionChoice } from '../../conversation/permissions/use-permission-choice';
import { usePermissionPrompt } from '../../conversation/permissions/use-permission-prompt';
import { useConversationMetadata } from '../../conversation/records/use-conversation-metadata';
import { observeSize } from '../../kit';
import { PermissionPromptCard } from './permission-prompt-card';
import './permission-prompt-overlay.css';

interface PermissionOverlayProps {
  /** The open chat. If it is null, the first permission request of any chat is shown. */
  activeConversationId: string | null;
}

const ROOM_PROPERTY = '--question-room';

/**
 * While a permission request covers part of the page, adds space below the page, so that the user can scroll to the
 * page's end. Keeps the space after the user has answered the request, so that the page doesn't jump.
 */
function useSpaceBelowPage(overlay: Element | null): void {
  useEffect(() => {
    if (!overlay) return;
    const { style } = document.documentElement;
    return observeSize([overlay], () => {
      const room = window.innerHeight - overlay.getBoundingClientRect().top;
      const before = Number.parseFloat(style.getPropertyValue(ROOM_PROPERTY)) || 0;
      style.setProperty(ROOM_PROPERTY, `${Math.max(room, before)}px`);
    });
  }, [overlay]);
  useEffect(() => () => void document.documentElement.style.removeProperty(ROOM_PROPERTY), []);
}

/** Shows the permission requests of agents while no chat is open. */
export function PermissionPromptOverlay({ activeConversationId }: PermissionOverlayProps) {
  const question = usePermissionPrompt(activeConversationId, { allowsOtherConversations: true });
  const prompt = question.pendingPermissionPrompt;
  const { conversation } = useConversationMetadata(prompt?.conversationId ?? null);
  const [failure, setFailure] = useState<{ requestId?: string; text: string | null } | null>(null);
  const choice = usePermissionChoice({
    ...question,
    conversationId: prompt?.conversationId ?? null,
    onError: (text) => setFailure({ requestId: prompt?.requestId, text }),
  });
  const [overlay, setOverlay] = useState<Element | null>(null);
  useSpaceBelowPage(overlay);
  if (!prompt) return null;
  const error = failure?.requestId === prompt.requestId ? failure.text : null;
  return (
    <div
      ref={setOverlay}
      role="dialog"
      aria-label="Permission required"
      className="permission-prompt-overlay"
    >
      <PermissionPromptCard
        prompt={prompt}
        selectedChoiceId={choice.selectedPermissionChoiceId}
        onSelect={choice.handlePermissionChoice}
        onDeny={choice.handlePermissionDeny}
      />
      {conversation && (
        <p>Conversation: {showInvisibleCharacters(conversation.title || 'New chat')}</p>
      )}
      {error && <p role="alert">{error}</p>}
    </div>
  );
}
