import { tellIfLate } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';

/** Longer than a model takes to word a commit: the host is seldom asked about one. */
export const AFTER_WORDING_MS = 10_000;

/**
 * The host decides about some changes of others: a guest who waits for that learns why. On another
 * computer of his own, nobody asks the user.
 */
export const whileHostIsAsked = <Answer>(
  conversation: Conversation | null | undefined,
  answer: Promise<Answer>,
  afterMs?: number,
): Promise<Answer> =>
  conversation?.access_role === 'collaborator'
    ? tellIfLate('This can take a while: the host may have to allow it first.', answer, afterMs)
    : answer;
