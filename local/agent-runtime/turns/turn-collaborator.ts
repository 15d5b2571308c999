import { nameOfParticipant } from '../../../base/common/name-of-participant';
import type { CloudRequests } from '../cloud/cloud-requests';

/** Somebody else than the user of this desktop, for whom a turn works. */
export interface TurnCollaborator {
  id: string;
  /** He had left the chat before the turn began: the host lets his agent go on. */
  hadLeft: boolean;
  /** As the service knows him; null once he has left the chat. */
  findName(signal: AbortSignal): Promise<string | null>;
}

export const createTurnCollaborator = (
  id: string,
  conversationId: string,
  requests: CloudRequests,
  hadLeft = false,
): TurnCollaborator => ({
  id,
  hadLeft,
  async findName(signal) {
    if (hadLeft) return 'The agent of a guest who has left';
    const path = `/chat/conversations/${encodeURIComponent(conversationId)}/participants`;
    return nameOfParticipant(await requests.json({ path, signal }), id);
  },
});
