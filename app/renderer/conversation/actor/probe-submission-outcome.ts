import { withDeadline } from '../../../../base/common/deadline';
import type {
  ActorCommandRecord,
  ActorProjection,
  CommandReceipt,
} from '../../services/cloud/actors/actor-records';
import { cloudApi } from '../../services/cloud/cloud-api';
import { ChatApiError } from '../../services/cloud/errors/chat-api-error';

/** Inconclusive leaves open whether the prompt arrived: it may not be sent again, nor given up. */
export type SubmissionProbeOutcome =
  | { outcome: 'present'; acceptance: CommandReceipt }
  | { outcome: 'absent' }
  | { outcome: 'inconclusive' };

const LIMIT_MS = 5000;
const INCONCLUSIVE: SubmissionProbeOutcome = { outcome: 'inconclusive' };

const receiptOf = ({ snapshot, ...record }: ActorCommandRecord): CommandReceipt => ({
  duplicate: true,
  stored: { ...record, latest_snapshot: snapshot },
});

function outcomeIn({ commands }: ActorProjection, commandId: string): SubmissionProbeOutcome {
  const record = commands.find(({ command }) => command.command_id === commandId);
  return record ? { outcome: 'present', acceptance: receiptOf(record) } : { outcome: 'absent' };
}

async function probe(
  conversationId: string,
  commandId: string,
  signal: AbortSignal,
): Promise<SubmissionProbeOutcome> {
  const scope = { commandIds: [commandId], signal };
  const expectedRevision = await cloudApi.getActorProjectionRevision(conversationId, signal);
  const projection = await cloudApi
    .getActorConversationProjection(conversationId, { ...scope, expectedRevision })
    .catch((error: unknown) => {
      if (!(error instanceof ChatApiError && error.status === 409)) throw error;
      // A running turn moves it on all the time, and a slow service leaves no time to try again:
      // whatever it has come to now will do.
      const newest = { ...scope, requireFresh: true };
      return cloudApi.getActorConversationProjection(conversationId, newest);
    });
  return outcomeIn(projection, commandId);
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
