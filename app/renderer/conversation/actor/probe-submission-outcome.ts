import { withDeadline } from '../../../../base/common/deadline';
import type { ActorCommandRecord, CommandReceipt } from '../../services/cloud/actors/actor-records';
import { cloudApi } from '../../services/cloud/cloud-api';
import { ChatApiError } from '../../services/cloud/errors/chat-api-error';

/** Inconclusive leaves open whether the prompt arrived: it may not be sent again, nor given up. */
export type SubmissionProbeOutcome =
  | { outcome: 'present'; acceptance: CommandReceipt }
  | { outcome: 'absent' }
  | { outcome: 'inconclusive' };

const LIMIT_MS = 5000;
const MAX_ATTEMPTS = 3;
const INCONCLUSIVE: SubmissionProbeOutcome = { outcome: 'inconclusive' };

const receiptOf = ({ snapshot, ...record }: ActorCommandRecord): CommandReceipt => ({
  duplicate: true,
  stored: { ...record, latest_snapshot: snapshot },
});

async function probe(
  conversationId: string,
  commandId: string,
  signal: AbortSignal,
): Promise<SubmissionProbeOutcome> {
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
    const expectedRevision = await cloudApi.getActorProjectionRevision(conversationId, signal);
    const options = { commandIds: [commandId], expectedRevision, signal };
    const projection = await cloudApi
      .getActorConversationProjection(conversationId, options)
      .catch((error: unknown) => {
        // The conversation has moved on between the two.
        if (error instanceof ChatApiError && error.status === 409) return null;
        throw error;
      });
    if (!projection) continue;
    const record = projection.commands.find(({ command }) => command.command_id === commandId);
    return record ? { outcome: 'present', acceptance: receiptOf(record) } : { outcome: 'absent' };
  }
  return INCONCLUSIVE;
}

/** Asks the service whether a prompt arrived whose sending was cut off. Never rejects. */
export const probeSubmissionOutcome = (
  conversationId: string,
  commandId: string,
): Promise<SubmissionProbeOutcome> =>
  withDeadline(
    (signal) => probe(conversationId, commandId, signal),
    LIMIT_MS,
    'Nobody knows yet whether the prompt arrived',
  ).catch(() => INCONCLUSIVE);
