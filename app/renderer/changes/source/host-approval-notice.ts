import { showMessageIfSlow } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';

/**
 * How long a commit may take before the message about the host appears. This is longer than for other actions, because
 * a model first writes the commit message.
 */
export const COMMIT_NOTICE_DELAY_MS = 10_000;

/** Shows a message if a collaborator has to wait for the response. The host may have to allow the change first. */
export const notifyIfHostMustApprove = <Answer>(
  conversation: Conversation | null | undefined,
  response: Promise<Answer>,
  delayMs?: number,
): Promise<Answer> =>
  conversation?.access_role === 'collaborator'
    ? showMessageIfSlow(
        'This can take a while, because the chat’s host may have to allow the change first.',
        response,
        delayMs,
      )
    : response;
