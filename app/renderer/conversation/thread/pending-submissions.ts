import { type QueryClient, skipToken, useQuery } from '@tanstack/react-query';
import { KEPT_QUERIES } from '../../services/cloud/account-query-client';
import type {
  ActorCommand,
  ActorProjection,
  CommandReceipt,
} from '../../services/cloud/actors/actor-records';
import type { SubmissionFailure } from '../../services/cloud/errors/submission-failure';
import { readConversationBootstrap } from './conversation-bootstrap';

/** Prompts that were sent and that no checkpoint of their conversation shows yet. */

export interface PendingSubmission {
  command: ActorCommand;
  /** The last turn that stood in the conversation when the prompt was sent. */
  transcriptAnchorSequence: number;
  /** "reconciling": nobody knows yet whether it arrived. */
  status: 'submitting' | 'reconciling' | 'failed';
  /** It is sent again at most once without the user. */
  replayAttempted: boolean;
  acceptance?: CommandReceipt;
  error?: string;
  failure?: SubmissionFailure;
}

export type SubmissionOutcome =
  | { acceptance: CommandReceipt }
  | { reconciling: true }
  /** The user is done with it. */
  | { dismissed: true }
  | { error: string; failure?: SubmissionFailure };

const NONE: PendingSubmission[] = [];

const pendingKey = (conversationId: string) =>
  [KEPT_QUERIES.pendingSubmissions, conversationId] as const;

const pendingIn = (client: QueryClient, conversationId: string) =>
  client.getQueryData<PendingSubmission[]>(pendingKey(conversationId)) ?? NONE;

const find = (client: QueryClient, conversationId: string, commandId: string) =>
  pendingIn(client, conversationId).find(({ command }) => command.command_id === commandId);

function replace(client: QueryClient, conversationId: string, next: PendingSubmission): void {
  const { command_id } = next.command;
  client.setQueryData<PendingSubmission[]>(
    pendingKey(conversationId),
    pendingIn(client, conversationId).map((held) =>
      held.command.command_id === command_id ? next : held,
    ),
  );
}

/** The same prompt sent again keeps its place, and what was tried for it. */
export function registerPendingSubmission(
  client: QueryClient,
  command: ActorCommand,
  transcriptAnchorSequence = 0,
): void {
  const { conversation_id, command_id } = command;
  const known = find(client, conversation_id, command_id);
  client.setQueryData<PendingSubmission[]>(pendingKey(conversation_id), [
    ...pendingIn(client, conversation_id).filter((held) => held !== known),
    {
      command,
      transcriptAnchorSequence: known?.transcriptAnchorSequence ?? transcriptAnchorSequence,
      status: 'submitting',
      replayAttempted: known?.replayAttempted ?? false,
    },
  ]);
}

export function settlePendingSubmission(
  client: QueryClient,
  conversationId: string,
  commandId: string,
  outcome: SubmissionOutcome,
): void {
  const known = find(client, conversationId, commandId);
  if (!known) return;
  const { error: _error, failure: _failure, ...rest } = known;
  if ('dismissed' in outcome) {
    const others = pendingIn(client, conversationId).filter((held) => held !== known);
    client.setQueryData(pendingKey(conversationId), others);
  } else if ('acceptance' in outcome) {
    replace(client, conversationId, { ...rest, ...outcome, status: 'submitting' });
  } else if ('reconciling' in outcome) {
    replace(client, conversationId, { ...rest, status: 'reconciling' });
  } else {
    replace(client, conversationId, { ...rest, ...outcome, status: 'failed' });
  }
}

function claim(client: QueryClient, conversationId: string, known: PendingSubmission): true {
  const { error: _error, failure: _failure, ...rest } = known;
  replace(client, conversationId, { ...rest, status: 'reconciling', replayAttempted: true });
  return true;
}

/** Whether the prompt may be sent once more without asking the user. */
export function claimPendingReplay(
  client: QueryClient,
  conversationId: string,
  commandId: string,
): boolean {
  const known = find(client, conversationId, commandId);
  return known !== undefined && !known.replayAttempted && claim(client, conversationId, known);
}

/** Whether the user's retry is the one that counts. */
export function claimPendingUserRetry(
  client: QueryClient,
  conversationId: string,
  commandId: string,
): boolean {
  const known = find(client, conversationId, commandId);
  return (
    known?.status === 'failed' &&
    known.failure?.retryable !== false &&
    claim(client, conversationId, known)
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
  const pending = pendingIn(client, conversationId);
  if (pending.length === 0) return pending;
  const isLanded = isLandedIn(readConversationBootstrap(client, conversationId)?.projection);
  return pending.filter((held) => !isLanded(held));
}

/** Of another prompt than this one. */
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
  const pending = pendingIn(client, conversationId);
  if (pending.length === 0) return;
  const isLanded = isLandedIn(projection);
  const remaining = pending.filter((held) => !isLanded(held));
  if (remaining.length < pending.length) {
    client.setQueryData(pendingKey(conversationId), remaining);
  }
}

/** Follows the list; nothing is ever fetched for it. */
export function usePendingSubmissions(conversationId: string | null): PendingSubmission[] {
  const { data } = useQuery<PendingSubmission[]>({
    queryKey: pendingKey(conversationId ?? ''),
    queryFn: skipToken,
  });
  return (conversationId && data) || NONE;
}
