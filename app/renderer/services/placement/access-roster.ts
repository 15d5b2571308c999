import { cloudApi } from '../cloud/cloud-api';
import type { ConversationParticipant } from '../cloud/conversations/sharing-requests';
import type { ProjectMember } from '../cloud/projects/membership-requests';

type Member = ProjectMember | ConversationParticipant;

const CACHE_MS = 30_000;

const rosters = new Map<string, { value: Promise<Member[]>; expiresAt: number }>();

const requestRoster = async (kind: 'project' | 'conversation', id: string): Promise<Member[]> =>
  kind === 'project'
    ? (await cloudApi.getProjectMembershipState(id)).members
    : cloudApi.getConversationParticipants(id);

/**
 * Loads the members of a project or the participants of a chat. The result is cached for 30 seconds, because several
 * components need it at the same time.
 */
export function loadAccessRoster(
  kind: 'project' | 'conversation',
  id: string,
  scope: string,
  accountId: string | null,
): Promise<Member[]> {
  const key = JSON.stringify([accountId, scope, kind, id]);
  const now = Date.now();
  const cachedRoster = rosters.get(key);
  if (cachedRoster && cachedRoster.expiresAt > now) return cachedRoster.value;
  for (const [otherKey, { expiresAt }] of rosters) {
    if (expiresAt <= now) rosters.delete(otherKey);
  }
  const roster = requestRoster(kind, id);
  rosters.set(key, { value: roster, expiresAt: now + CACHE_MS });
  roster.catch(() => {
    // Removes the failed request from the cache, so that the next call sends a new one.
    if (rosters.get(key)?.value === roster) rosters.delete(key);
  });
  return roster;
}
