import { showMessageIfSlow } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';

/**
 * How long a commit may take before the user is told that it may need the host's approval. This is longer than for
 * other actions, because a model first writes the commit message.
 */
export const COMMIT_NOTICE_DELAY_MS = 10_000;

export const showHostApprovalNoticeIfSlow = <Answer>(
  conversation: Conversation | null | undefined,
  pendingResponse: Promise<Answer>,
  noticeDelayMs?: number,
): Promise<Answer> =>
  conversation?.access_role === 'collaborator'
    ? showMessageIfSlow(
        'The chat’s host may have to approve your action first.',
        pendingResponse,
        noticeDelayMs,
      )
    : pendingResponse;
