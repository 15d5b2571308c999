import { useQuery } from '@tanstack/react-query';
import { createContext, useContext } from 'react';
import type { Conversation } from '../cloud/conversations/conversation';
import { useAuth } from '../session/auth-provider';
import { loadAccessRoster } from './access-roster';

/** Increases when someone joins or leaves a chat. All visible lists of participants are then loaded again. */
export const CollaboratorRefreshKeyContext = createContext(0);

export interface RosterMember {
  userId: string;
  email: string;
  label: string;
}

const NO_MEMBERS: RosterMember[] = [];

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

/** Returns the participants of a chat. If it belongs to a project, these are all members of the project. */
export function useConversationRoster(
  conversation: Pick<Conversation, 'id' | 'project_id'> | null,
): RosterMember[] {
  const userId = useAuth().user?.id;
  const refreshKey = useContext(CollaboratorRefreshKeyContext);
  const kind = conversation?.project_id ? 'project' : 'conversation';
  const id = conversation?.project_id || conversation?.id;
  const { data = NO_MEMBERS } = useQuery({
    queryKey: ['conversation-roster', kind, id, refreshKey],
    queryFn: () => readRoster(kind, id ?? '', refreshKey, userId ?? ''),
    enabled: Boolean(id && userId),
    // Keeps the previous list visible while the participants of the same chat are loaded again.
    placeholderData: (current, previous) => (previous?.queryKey[2] === id ? current : undefined),
  });
  return data;
}
