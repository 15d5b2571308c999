import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import {
  type ConversationActionInputs,
  type ConversationActions,
  createConversationActions,
} from './conversation-actions';
import { ProjectConversationMemory } from './project-conversation-memory';
import type { SelectionStore } from './selection-owner';

/**
 * Returns the actions that open and change chats. They are created only once, so later changes of `app` have no effect.
 */
export function useConversationActions(
  owner: SelectionStore,
  app: Pick<ConversationActionInputs, 'confirm' | 'alert' | 'invalidateSidebar'>,
): ConversationActions {
  const client = useQueryClient();
  const [actions] = useState(() =>
    createConversationActions({
      client,
      owner,
      conversationMemory: new ProjectConversationMemory(),
      ...app,
    }),
  );
  return actions;
}
