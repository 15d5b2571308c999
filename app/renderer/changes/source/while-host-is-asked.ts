import { tellIfLate } from '../../kit';

/** Longer than a model takes to word a commit: the host is seldom asked about one. */
export const AFTER_WORDING_MS = 10_000;

/** The host decides about some changes of others: whoever waits for that learns why. */
export const whileHostIsAsked = <Answer>(
  answer: Promise<Answer>,
  afterMs?: number,
): Promise<Answer> => tellIfLate('The host is asked to allow this.', answer, afterMs);
