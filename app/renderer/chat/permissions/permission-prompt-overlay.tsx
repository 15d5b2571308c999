import { useState } from 'react';
import { usePermissionChoice } from '../../conversation/permissions/use-permission-choice';
import { usePermissionPrompt } from '../../conversation/permissions/use-permission-prompt';
import { useConversationMetadata } from '../../conversation/records/use-conversation-metadata';
import { PermissionPromptCard } from './permission-prompt-card';
import { visibleText } from './visible-text';
import './permission-prompt-overlay.css';

interface PermissionOverlayProps {
  /** Null where no chat is on screen: then the first question of any chat shows. */
  activeConversationId: string | null;
}

/** Asks what agents want to know while no chat is on screen that could ask it. */
export function PermissionPromptOverlay({ activeConversationId }: PermissionOverlayProps) {
  const question = usePermissionPrompt(activeConversationId, { fallBackToFirst: true });
  const prompt = question.pendingPermissionPrompt;
  const { conversation } = useConversationMetadata(prompt?.conversationId ?? null);
  const [failure, setFailure] = useState<{ requestId?: string; text: string | null } | null>(null);
  const choice = usePermissionChoice({
    ...question,
    conversationId: prompt?.conversationId ?? null,
    onError: (text) => setFailure({ requestId: prompt?.requestId, text }),
  });
  if (!prompt) return null;
  const error = failure?.requestId === prompt.requestId ? failure.text : null;
  return (
    <div role="dialog" aria-label="Permission required" className="permission-prompt-overlay">
      <PermissionPromptCard
        prompt={prompt}
        selectedChoiceId={choice.selectedPermissionChoiceId}
        onSelect={choice.handlePermissionChoice}
        onDeny={choice.handlePermissionDeny}
      />
      {conversation && <p>Conversation: {visibleText(conversation.title || 'New chat')}</p>}
      {error && <p role="alert">{error}</p>}
    </div>
  );
}
