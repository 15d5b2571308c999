import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import {
  type ConversationActionInputs,
  type ConversationActions,
  createConversationActions,
} from './conversation-actions';
import { ProjectConversationMemory } from './project-conversation-memory';
import type { SelectionOwner } from './selection-owner';

/** The same actions for as long as the account is signed in; so must be what they are given. */
export function useConversationActions(
  owner: SelectionOwner,
  app: Pick<ConversationActionInputs, 'confirm' | 'alert' | 'invalidateSidebar'>,
): ConversationActions {
  const client = useQueryClient();
  const [actions] = useState(() =>
    createConversationActions({ client, owner, memory: new ProjectConversationMemory(), ...app }),
  );
  return actions;
}
