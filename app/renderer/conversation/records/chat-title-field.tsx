import { useQueryClient } from '@tanstack/react-query';
import { RenameField, type RenameFieldProps } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { getConversationTitleRecord } from './conversation-metadata';

interface ChatTitleFieldProps extends Omit<RenameFieldProps, 'name' | 'draft'> {
  conversation: Conversation;
}

/** A field for a chat's new title. It initially contains the last title that could not be saved, if there is one. */
export function ChatTitleField({ conversation, ...field }: ChatTitleFieldProps) {
  const client = useQueryClient();
  return (
    <RenameField
      name={conversation.title ?? ''}
      draft={getConversationTitleRecord(client, conversation.id)?.unsavedTitle}
      {...field}
    />
  );
}
