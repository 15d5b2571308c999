import { formatParticipantName } from '../../../base/common/name-of-participant';
import type { CloudRequests } from '../cloud/cloud-requests';

/** The collaborator for whom a turn works. */
export interface PromptAuthor {
  id: string;
  /** Whether the collaborator had left the chat before the turn began. The host can continue such a turn. */
  hadLeft: boolean;
  /** Returns the name that the host sees in the permission request, or null if the collaborator has left the chat. */
  findName(signal: AbortSignal): Promise<string | null>;
}

export const createPromptAuthor = (
  userId: string,
  conversationId: string,
  cloudRequests: CloudRequests,
  hasLeftChat = false,
): PromptAuthor => ({
  id: userId,
  hadLeft: hasLeftChat,
  async findName(signal) {
    if (hasLeftChat) return 'The agent of a collaborator who has left';
    const path = `/chat/conversations/${encodeURIComponent(conversationId)}/participants`;
    return formatParticipantName(await cloudRequests.json({ path, signal }), userId);
  },
});
