import { useQueryClient } from '@tanstack/react-query';
import { RenameField, type RenameFieldProps } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { getConversationTitleRecord } from './conversation-metadata';

interface ChatTitleFieldProps extends Omit<RenameFieldProps, 'name' | 'draft'> {
  conversation: Conversation;
}

/** Takes a chat's new title, and has the last one still there if it could not be saved. */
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
