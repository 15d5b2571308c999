/*
 * Turns the access list of a chat, or of its project if it has one, into a map from user ID to
 * display data. The hook passes its refresh number down as the cache scope, so a new number
 * bypasses the cached list. It stores each result with the key it was loaded for, and a failed
 * request gives an empty roster.
 */
import { createContext, useContext, useEffect, useState } from 'react';
import type { Conversation } from '../cloud/conversations/conversation';
import { useAuth } from '../session/auth-provider';
import { loadAccessRoster } from './access-roster';

/** Grows whenever somebody was let in or shut out: then every roster is read anew. */
export const CollaboratorRefreshKeyContext = createContext(0);

export interface RosterMember {
  userId: string;
  email: string;
  label: string;
}

/** Who takes part in a conversation, in the service's order. */
export interface ConversationRoster {
  byUserId: ReadonlyMap<string, RosterMember>;
}

const EMPTY: ConversationRoster = { byUserId: new Map() };

async function loadRoster(
  kind: 'project' | 'conversation',
  id: string,
  refreshKey: number,
  userId: string,
): Promise<ConversationRoster> {
  const members = await loadAccessRoster(kind, id, String(refreshKey), userId);
  const known = members.map(
    ({ user_id, email, display_name }): RosterMember => ({
      userId: user_id,
      email: email || user_id,
      label: display_name?.trim() || email?.trim() || 'Collaborator',
    }),
  );
  // The map keeps the order of the answer. A repeated user ID keeps its first position but takes
  // the last entry's data.
  return { byUserId: new Map(known.map((member) => [member.userId, member])) };
}

/** Empty until it is known, and where it can't be. */
export function useConversationRoster(
  conversation: Pick<Conversation, 'id' | 'project_id'> | null,
  enabled = true,
  refreshKeyOverride?: number,
): ConversationRoster {
  const provided = useContext(CollaboratorRefreshKeyContext);
  const refreshKey = refreshKeyOverride ?? provided;
  const userId = useAuth().user?.id;
  const kind = conversation?.project_id ? 'project' : 'conversation';
  const id = conversation?.project_id || conversation?.id;
  // The refresh number isn't part of this key, so the old roster stays visible during a refresh.
  const key = enabled && userId && id ? `${userId} ${kind} ${id}` : null;
  const [loaded, setLoaded] = useState({ key, roster: EMPTY });

  useEffect(() => {
    if (!key || !userId || !id) return;
    let isCurrent = true;
    loadRoster(kind, id, refreshKey, userId)
      .catch(() => EMPTY)
      .then((roster) => {
        if (isCurrent) setLoaded({ key, roster });
      });
    return () => {
      isCurrent = false;
    };
  }, [key, kind, id, refreshKey, userId]);

  // Right after a switch to another chat, `loaded` still holds the previous roster, which the key
  // comparison hides.
  return key !== null && loaded.key === key ? loaded.roster : EMPTY;
}
