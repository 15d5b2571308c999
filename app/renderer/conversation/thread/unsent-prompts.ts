import type { QueryClient } from '@tanstack/react-query';
import { KEPT_QUERIES } from '../../services/cloud/account-query-client';
import { classifySubmissionError } from '../../services/cloud/errors/submission-failure';
import {
  parseStoredRecord,
  readStored,
  windowStorage,
  writeStored,
} from '../../services/navigation/window-storage';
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
  const storage = windowStorage('localStorage');
  const key = `vostrel.unsent-prompts.${accountId}`;

  const stored = parseStoredRecord(readStored(storage, key)) as Record<
    string,
    PendingSubmission[]
  > | null;
  for (const [conversationId, pending] of Object.entries(stored ?? {})) {
    client.setQueryData([...PENDING, conversationId], pending.map(asFailed));
  }

  client.getQueryCache().subscribe((event) => {
    // A session that ends takes its queries along, but not these prompts.
    if (event.type !== 'updated' || event.query.queryKey[0] !== PENDING[0]) return;
    const unsent = client
      .getQueriesData<PendingSubmission[]>({ queryKey: PENDING })
      .map(([[, id], held]) => [id, (held ?? []).filter(({ acceptance }) => !acceptance)] as const)
      .filter(([, held]) => held.length > 0);
    const text = JSON.stringify(Object.fromEntries(unsent));
    writeStored(storage, key, unsent.length > 0 ? text : null);
  });
}
