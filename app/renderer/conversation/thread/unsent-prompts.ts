import type { QueryClient } from '@tanstack/react-query';
import { KEPT_QUERIES } from '../../services/cloud/account-query-client';
import { classifySubmissionError } from '../../services/cloud/errors/submission-failure';
import { keptTexts } from '../../services/kept-texts/texts-of-account';
import { recoverLeavingPrompts } from '../sending/leaving-prompt';
import { assistantErrorText } from '../sending/submission-error';
import type { PendingSubmission } from './pending-submissions';

const PENDING = [KEPT_QUERIES.pendingSubmissions];

/** Nobody has waited for its fate: the user's retry looks for it before it is sent again. */
function asFailed(held: PendingSubmission): PendingSubmission {
  if (held.status === 'failed') return held;
  const failure = classifySubmissionError({ code: 'prompt_submission_ambiguous' }, true);
  return { ...held, status: 'failed', error: assistantErrorText(failure), failure };
}

/** Prompts that have not arrived outlast the window: at the next start the user can try them again. */
export function keepUnsentPrompts(client: QueryClient): void {
  const accountId = client.getDefaultOptions().queries?.meta?.accountId;
  if (typeof accountId !== 'string') return;
  const kept = keptTexts(accountId);
  recoverLeavingPrompts(accountId);

  for (const [conversationId, text] of kept.list('unsent')) {
    const pending: PendingSubmission[] = JSON.parse(text);
    client.setQueryData([...PENDING, conversationId], pending.map(asFailed));
  }

  client.getQueryCache().subscribe(({ type, query }) => {
    // A session that ends takes its queries along, but not these prompts.
    if (type !== 'updated' || query.queryKey[0] !== PENDING[0]) return;
    const held: PendingSubmission[] = query.state.data ?? [];
    const unsent = held.filter(({ acceptance }) => !acceptance);
    const text = unsent.length > 0 ? JSON.stringify(unsent) : null;
    kept.write('unsent', String(query.queryKey[1]), text);
  });
}
