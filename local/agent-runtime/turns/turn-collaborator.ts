import { formatParticipantName } from '../../../base/common/name-of-participant';
import type { CloudRequests } from '../cloud/cloud-requests';

/** A collaborator who has started or steered a turn. */
export interface PromptAuthor {
  id: string;
  /**
   * Whether the collaborator had left the chat before the turn began. This is the case, for example, if the host has
   * retried a prompt of a former collaborator.
   */
  hadLeft: boolean;
  /**
   * Returns the collaborator's name for permission requests, or null if the collaborator has left the chat during the
   * turn.
   */
  findName(signal: AbortSignal): Promise<string | null>;
}

export const createPromptAuthorWithNameLookup = (
  userId: string,
  conversationId: string,
  cloudRequests: CloudRequests,
  hasLeftChat = false,
): PromptAuthor => ({
  id: userId,
  hadLeft: hasLeftChat,
  async findName(signal) {
    if (hasLeftChat) return 'A former collaborator’s agent';
    const path = `/chat/conversations/${encodeURIComponent(conversationId)}/participants`;
    return formatParticipantName(await cloudRequests.json({ path, signal }), userId);
  },
});
