import type { QueryClient } from '@tanstack/react-query';
import { PERMANENT_QUERIES } from '../../services/cloud/account-query-client';
import { classifySubmissionError } from '../../services/cloud/errors/submission-failure';
import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';
import { recoverOutgoingPrompts } from '../sending/outgoing-prompt';
import { assistantErrorText } from '../sending/submission-error';
import type { PendingSubmission } from './pending-submissions';

const PENDING = [PERMANENT_QUERIES.pendingSubmissions];

/**
 * Marks a prompt as failed after a restart, because it is unknown whether the service has received it. If the user
 * retries the prompt, the application first asks the service whether it has received the prompt.
 */
function asFailed(prompt: PendingSubmission): PendingSubmission {
  if (prompt.status === 'failed') return prompt;
  const failure = classifySubmissionError({ code: 'prompt_submission_ambiguous' }, true);
  return { ...prompt, status: 'failed', error: assistantErrorText(failure), failure };
}

/**
 * Stores prompts on this device until they have arrived, and restores them at the next start, so that the user can
 * retry them.
 */
export function persistUnsentPrompts(client: QueryClient): void {
  const accountId = client.getDefaultOptions().queries?.meta?.accountId;
  if (typeof accountId !== 'string') return;
  const storedTexts = getUnsentTexts(accountId);
  recoverOutgoingPrompts(accountId);

  for (const [conversationId, text] of storedTexts.list('unsent')) {
    const pending: PendingSubmission[] = JSON.parse(text);
    client.setQueryData([...PENDING, conversationId], pending.map(asFailed));
  }

  client.getQueryCache().subscribe(({ type, query }) => {
    // Ignores the removal of queries from the cache. Signing out removes all queries, but must not delete the stored
    // prompts.
    if (type !== 'updated' || query.queryKey[0] !== PENDING[0]) return;
    const submissions: PendingSubmission[] = query.state.data ?? [];
    const unsent = submissions.filter(({ acceptance }) => !acceptance);
    const text = unsent.length > 0 ? JSON.stringify(unsent) : null;
    storedTexts.write('unsent', String(query.queryKey[1]), text);
  });
}
