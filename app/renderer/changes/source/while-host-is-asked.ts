import { tellIfLate } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';

/**
 * The delay for commits. It exceeds the time that a model needs for the commit message, because the host is rarely
 * asked about commits.
 */
export const AFTER_WORDING_MS = 10_000;

/**
 * Tells a collaborator who waits for an answer that the host may have to allow the change first. Users don't have to
 * allow their own changes on another computer.
 */
export const whileHostIsAsked = <Answer>(
  conversation: Conversation | null | undefined,
  answer: Promise<Answer>,
  afterMs?: number,
): Promise<Answer> =>
  conversation?.access_role === 'collaborator'
    ? tellIfLate('This can take a while: the host may have to allow it first.', answer, afterMs)
    : answer;
