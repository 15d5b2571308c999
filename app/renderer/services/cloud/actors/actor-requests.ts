import { jsonRequest } from '../../session/api-fetch';
import {
  addQueryParameters,
  apiPath,
  errorWithCode,
  errorWithDetails,
  errorWithMessage,
  errorWithStatus,
  read,
  send,
} from '../request';
import type { ActorProjection } from './actor-records';
import { cancelConversationActor, submitCollaboratorPrompt } from './collaborator-prompt';

/** The state of the agent in a chat. */
interface ActorStatus {
  running: boolean;
  /** Whether the agent is waiting until someone answers its permission request. */
  awaitsAnswer?: boolean;
  actorRevision: number;
}

export type ActorStatusMap = Record<string, ActorStatus>;

interface ActorStatusesResponse {
  /** The state of each chat's agent, by conversation ID. */
  statuses?: Record<string, { running: boolean; awaits_answer?: boolean; actor_revision: number }>;
}

/** A subagent's task. The subagent has a chat of its own. */
export interface DelegationRun {
  id: string;
  status: 'queued' | 'running' | 'completed' | 'failed' | 'canceled' | 'interrupted';
  parent_conversation_id: string;
  child_conversation_id: string | null;
  title: string;
  role: string | null;
  provider: string | null;
  model_id: string | null;
  task_preview: string | null;
  summary: string | null;
  error: string | null;
  created_at: string;
  updated_at: string;
}

export interface ContextUsage {
  estimate: { total_tokens: number; context_window_tokens: number };
  compacted: boolean;
}

export interface ProjectionOptions {
  beforeTranscriptSequence?: number;
  beforeActorSequence?: number;
  limit?: number;
  /** Limits the response to the commands with these IDs. If missing, all commands are returned. */
  commandIds?: readonly string[];
  /** The chat's last known revision. If the chat has changed since, the service responds with status 409. */
  expectedRevision?: number;
  /** Whether the response must come from the service rather than from the offline cache. */
  requireFresh?: boolean;
  priority?: RequestPriority;
  signal?: AbortSignal;
}

const STATUS_BATCH = 100;

const actorPath = (id: string) => apiPath`/agents/conversation-actors/${id}`;
const delegationsPath = (id: string) => apiPath`/agents/conversations/${id}/delegations`;

/**
 * Returns the state of the agents in these chats. There may be thousands, so they are requested in batches, one after
 * the other, to leave room for other requests.
 */
async function getActorStatuses(ids: readonly string[]): Promise<ActorStatusMap> {
  const distinctIds = [...new Set(ids)];
  const allStatuses: ActorStatusMap = {};
  for (let start = 0; start < distinctIds.length; start += STATUS_BATCH) {
    const batch = distinctIds.slice(start, start + STATUS_BATCH);
    const { statuses } = await read<ActorStatusesResponse>(
      '/agents/conversation-actors/statuses',
      errorWithMessage('Failed to reconcile conversation activity'),
      jsonRequest('POST', { conversation_ids: batch }),
    );
    for (const [id, { running, awaits_answer, actor_revision }] of Object.entries(statuses ?? {})) {
      allStatuses[id] = {
        running,
        awaitsAnswer: awaits_answer === true,
        actorRevision: actor_revision,
      };
    }
  }
  return allStatuses;
}

export const actorRequests = {
  async recoverConversationActorHost(id: string, checkoutBindingId: string): Promise<void> {
    await send(
      `${actorPath(id)}/recover-host`,
      jsonRequest('POST', { checkout_binding_id: checkoutBindingId }),
      errorWithCode('Failed to reconnect conversation to this checkout'),
    );
  },

  listDelegations: (id: string, { limit = 50, offset = 0 } = {}, signal?: AbortSignal) =>
    read<{ delegations: DelegationRun[] }>(
      addQueryParameters(delegationsPath(id), [
        ['limit', limit],
        ['offset', offset],
      ]),
      errorWithStatus('Failed to list delegations'),
      { signal },
    ),

  cancelDelegation: (id: string, delegationId: string) =>
    read<DelegationRun>(
      `${delegationsPath(id)}${apiPath`/${delegationId}/cancel`}`,
      errorWithMessage('Could not stop this agent. Try again.'),
      { method: 'POST' },
    ),

  getActorStatuses,

  getContextUsage: (
    id: string,
    { model_selection }: { model_selection?: { provider: string; model_id: string } | null } = {},
  ) =>
    read<ContextUsage>(
      addQueryParameters(apiPath`/agents/chat/${id}/context-usage`, [
        ['provider', model_selection?.provider],
        ['model_id', model_selection?.model_id],
      ]),
      errorWithMessage('Failed to refresh context usage'),
    ),

  submitCollaboratorPrompt,
  cancelConversationActor,

  getActorConversationProjection: (id: string, options: ProjectionOptions = {}) =>
    read<ActorProjection>(
      addQueryParameters(`${actorPath(id)}/projection`, [
        ['before_transcript_sequence', options.beforeTranscriptSequence],
        ['before_actor_sequence', options.beforeActorSequence],
        ['limit', options.limit],
        ...(options.commandIds ?? []).map((id): [string, string] => ['command_ids', id]),
        ['expected_revision', options.expectedRevision],
      ]),
      errorWithDetails('Failed to load actor conversation projection'),
      {
        signal: options.signal,
        requireFresh: options.requireFresh,
        priority: options.priority,
      },
    ),

  async getActorProjectionRevision(id: string, signal?: AbortSignal): Promise<number> {
    const refusal = errorWithMessage('Failed to check actor projection revision');
    const { revision } = await read<{ revision: unknown }>(`${actorPath(id)}/revision`, refusal, {
      signal,
    });
    if (typeof revision !== 'number') {
      throw new Error('Actor projection revision response was invalid');
    }
    return revision;
  },
};
