import { useQuery } from '@tanstack/react-query';
import { createContext, useContext } from 'react';
import type { Conversation } from '../cloud/conversations/conversation';
import { useAuth } from '../session/auth-provider';
import { loadAccessRoster } from './access-roster';

/** Grows when somebody has joined or left; every roster on screen is then read again. */
export const CollaboratorRefreshKeyContext = createContext(0);

export interface RosterMember {
  userId: string;
  email: string;
  label: string;
}

const NOBODY: RosterMember[] = [];

async function readRoster(
  kind: 'project' | 'conversation',
  id: string,
  refreshKey: number,
  userId: string,
): Promise<RosterMember[]> {
  const members = await loadAccessRoster(kind, id, String(refreshKey), userId);
  return members.map(({ user_id, email, display_name }) => ({
    userId: user_id,
    email: email || user_id,
    label: display_name?.trim() || email?.trim() || 'Collaborator',
  }));
}

/** Who takes part in a conversation: all of its project, when it has one. */
export function useConversationRoster(
  conversation: Pick<Conversation, 'id' | 'project_id'> | null,
): RosterMember[] {
  const userId = useAuth().user?.id;
  const refreshKey = useContext(CollaboratorRefreshKeyContext);
  const kind = conversation?.project_id ? 'project' : 'conversation';
  const id = conversation?.project_id || conversation?.id;
  const { data = NOBODY } = useQuery({
    queryKey: ['conversation-roster', kind, id, refreshKey],
    queryFn: () => readRoster(kind, id ?? '', refreshKey, userId ?? ''),
    enabled: Boolean(id && userId),
    // While the same people are read again they stay.
    placeholderData: (held, previous) => (previous?.queryKey[2] === id ? held : undefined),
  });
  return data;
}
