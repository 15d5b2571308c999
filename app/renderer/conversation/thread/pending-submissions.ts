import { type QueryClient, skipToken, useQuery } from '@tanstack/react-query';
import { PERMANENT_QUERIES } from '../../services/cloud/account-query-client';
import type {
  ActorCommand,
  ActorProjection,
  CommandReceipt,
} from '../../services/cloud/actors/actor-records';
import type { SubmissionFailure } from '../../services/cloud/errors/submission-failure';
import { readConversationBootstrap } from './conversation-bootstrap';

/** A prompt that was sent, but that the conversation's data from the cloud service doesn't contain yet. */
export interface PendingSubmission {
  command: ActorCommand;
  /** The sequence number of the last turn before the prompt. It determines where the transcript shows the prompt. */
  transcriptAnchorSequence: number;
  /** "reconciling" means that it is unknown whether the service has received the prompt. */
  status: 'submitting' | 'reconciling' | 'failed';
  /** Whether the prompt was already sent again automatically, which happens only once. */
  replayAttempted: boolean;
  acceptance?: CommandReceipt;
  error?: string;
  failure?: SubmissionFailure;
}

export type SubmissionOutcome =
  | { acceptance: CommandReceipt }
  | { reconciling: true }
  /** The user has removed this prompt from the chat, so there is no result. */
  | { dismissed: true }
  | { error: string; failure?: SubmissionFailure };

const NONE: PendingSubmission[] = [];

const pendingKey = (conversationId: string) =>
  [PERMANENT_QUERIES.pendingSubmissions, conversationId] as const;

const readPending = (client: QueryClient, conversationId: string) =>
  client.getQueryData<PendingSubmission[]>(pendingKey(conversationId)) ?? NONE;

const findPending = (client: QueryClient, conversationId: string, commandId: string) =>
  readPending(client, conversationId).find(({ command }) => command.command_id === commandId);

function replacePending(
  client: QueryClient,
  conversationId: string,
  next: PendingSubmission,
): void {
  const { command_id } = next.command;
  client.setQueryData<PendingSubmission[]>(
    pendingKey(conversationId),
    readPending(client, conversationId).map((held) =>
      held.command.command_id === command_id ? next : held,
    ),
  );
}

/**
 * Adds a prompt that is being sent. If the prompt was sent before, it keeps its place in the transcript. It also
 * remains known whether the prompt was retried, because only the first retry may be automatic.
 */
export function registerPendingSubmission(
  client: QueryClient,
  command: ActorCommand,
  transcriptAnchorSequence = 0,
): void {
  const { conversation_id, command_id } = command;
  const existing = findPending(client, conversation_id, command_id);
  client.setQueryData<PendingSubmission[]>(pendingKey(conversation_id), [
    ...readPending(client, conversation_id).filter((submission) => submission !== existing),
    {
      command,
      transcriptAnchorSequence: existing?.transcriptAnchorSequence ?? transcriptAnchorSequence,
      status: 'submitting',
      replayAttempted: existing?.replayAttempted ?? false,
    },
  ]);
}

/** Records the outcome of sending a prompt: accepted, failed, still unknown, or removed from the chat by the user. */
export function settlePendingSubmission(
  client: QueryClient,
  conversationId: string,
  commandId: string,
  outcome: SubmissionOutcome,
): void {
  const submission = findPending(client, conversationId, commandId);
  if (!submission) return;
  if ('dismissed' in outcome) {
    const others = readPending(client, conversationId).filter((other) => other !== submission);
    client.setQueryData(pendingKey(conversationId), others);
    return;
  }
  const { error: _previousError, failure: _previousFailure, ...rest } = submission;
  if ('acceptance' in outcome) {
    replacePending(client, conversationId, { ...rest, ...outcome, status: 'submitting' });
  } else if ('reconciling' in outcome) {
    replacePending(client, conversationId, { ...rest, status: 'reconciling' });
  } else {
    replacePending(client, conversationId, { ...rest, ...outcome, status: 'failed' });
  }
}

function markAsRetried(
  client: QueryClient,
  conversationId: string,
  known: PendingSubmission,
): true {
  const { error: _error, failure: _failure, ...rest } = known;
  replacePending(client, conversationId, { ...rest, status: 'reconciling', replayAttempted: true });
  return true;
}

/**
 * Records that the prompt is being retried automatically. Returns false if the prompt was retried before, because only
 * the first retry may be automatic.
 */
export function claimPendingReplay(
  client: QueryClient,
  conversationId: string,
  commandId: string,
): boolean {
  const existing = findPending(client, conversationId, commandId);
  return (
    existing !== undefined &&
    !existing.replayAttempted &&
    markAsRetried(client, conversationId, existing)
  );
}

/** Marks a failed prompt as being retried by the user. Returns false if it hasn't failed or may not be retried. */
export function claimPendingUserRetry(
  client: QueryClient,
  conversationId: string,
  commandId: string,
): boolean {
  const existing = findPending(client, conversationId, commandId);
  return (
    existing?.status === 'failed' &&
    existing.failure?.retryable !== false &&
    markAsRetried(client, conversationId, existing)
  );
}

const isLandedIn = (projection: ActorProjection | undefined) => {
  const landed = new Set(projection?.commands.map(({ command }) => command.command_id));
  return ({ command }: PendingSubmission) => landed.has(command.command_id);
};

export function listUnlandedPendingSubmissions(
  client: QueryClient,
  conversationId: string,
): PendingSubmission[] {
  const pending = readPending(client, conversationId);
  if (pending.length === 0) return pending;
  const isLanded = isLandedIn(readConversationBootstrap(client, conversationId)?.projection);
  return pending.filter((submission) => !isLanded(submission));
}

/** Returns true while the delivery of a prompt is still being checked. Ignores the prompt with the ID `commandId`. */
export const hasPendingRecovery = (
  client: QueryClient,
  conversationId: string,
  commandId?: string,
): boolean =>
  listUnlandedPendingSubmissions(client, conversationId).some(
    ({ status, command }) => status === 'reconciling' && command.command_id !== commandId,
  );

export function dropLandedPendingSubmissions(
  client: QueryClient,
  conversationId: string,
  projection: ActorProjection,
): void {
  const pending = readPending(client, conversationId);
  if (pending.length === 0) return;
  const isLanded = isLandedIn(projection);
  const remaining = pending.filter((submission) => !isLanded(submission));
  if (remaining.length < pending.length) {
    client.setQueryData(pendingKey(conversationId), remaining);
  }
}

/** Returns the prompts of a conversation that are pending, and updates the component when they change. */
export function usePendingSubmissions(conversationId: string | null): PendingSubmission[] {
  const { data } = useQuery<PendingSubmission[]>({
    queryKey: pendingKey(conversationId ?? ''),
    queryFn: skipToken,
  });
  return (conversationId && data) || NONE;
}
