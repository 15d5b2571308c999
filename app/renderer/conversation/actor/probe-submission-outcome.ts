import { withDeadline } from '../../../../base/common/deadline';
import type {
  ActorCommandRecord,
  ActorProjection,
  CommandReceipt,
} from '../../services/cloud/actors/actor-records';
import { cloudApi } from '../../services/cloud/cloud-api';
import { ChatApiError } from '../../services/cloud/errors/chat-api-error';

/**
 * Whether a prompt has reached the service. As long as that is "inconclusive", the prompt must neither be sent again
 * nor be shown as failed.
 */
export type SubmissionProbeOutcome =
  | { outcome: 'present'; acceptance: CommandReceipt }
  | { outcome: 'absent' }
  | { outcome: 'inconclusive' };

const TIMEOUT_MS = 5000;
const INCONCLUSIVE: SubmissionProbeOutcome = { outcome: 'inconclusive' };

const receiptOf = ({ snapshot, ...record }: ActorCommandRecord): CommandReceipt => ({
  duplicate: true,
  stored: { ...record, latest_snapshot: snapshot },
});

function outcomeIn({ commands }: ActorProjection, commandId: string): SubmissionProbeOutcome {
  const record = commands.find(({ command }) => command.command_id === commandId);
  return record ? { outcome: 'present', acceptance: receiptOf(record) } : { outcome: 'absent' };
}

/** Asks the service whether it has received a command. */
async function readSubmissionOutcome(
  conversationId: string,
  commandId: string,
  signal: AbortSignal,
): Promise<SubmissionProbeOutcome> {
  const scope = { commandIds: [commandId], signal };
  const expectedRevision = await cloudApi.getActorProjectionRevision(conversationId, signal);
  const projection = await cloudApi
    .getActorConversationProjection(conversationId, { ...scope, expectedRevision })
    .catch((error: unknown) => {
      // The service responds with status 409 if the conversation has changed since its revision was read.
      if (!(error instanceof ChatApiError && error.status === 409)) throw error;
      const latestOptions = { ...scope, requireFresh: true };
      return cloudApi.getActorConversationProjection(conversationId, latestOptions);
    });
  return outcomeIn(projection, commandId);
}

/** After an interrupted submission, asks the service whether the prompt has arrived. Never rejects. */
export const probeSubmissionOutcome = (
  conversationId: string,
  commandId: string,
): Promise<SubmissionProbeOutcome> =>
  withDeadline(
    (signal) => readSubmissionOutcome(conversationId, commandId, signal),
    TIMEOUT_MS,
    'Vostrel could not confirm in time that the cloud service received the prompt.',
  ).catch(() => INCONCLUSIVE);
