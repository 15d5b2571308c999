import { hasText } from '../../../../base/common/non-empty-text';
import type { ActorCommand, ActorSnapshot } from '../../services/cloud/actors/actor-records';
import type { ModelSelection } from '../../services/cloud/credentials/model-selection';
import type { ActorCommandEntry, ActorCommandState } from './actor-state';
import { isSameJson } from './same-json';

const STATE_RANKS: Readonly<Record<ActorCommandState, number>> = {
  submitting: 0,
  submission_failed: 0,
  pending: 1,
  processing: 2,
  processed: 3,
  interrupted: 3,
  canceled: 3,
  failed: 3,
};

/** Returns the rank of a command's state. A command only ever moves to a state of a higher rank. */
export const commandStateRank = (state: ActorCommandState) => STATE_RANKS[state];
export const isTerminalCommandState = (state: ActorCommandState) => STATE_RANKS[state] === 3;

export const isTerminalSnapshot = (snapshot: ActorSnapshot | null): snapshot is ActorSnapshot =>
  snapshot !== null && snapshot.status !== 'pending' && snapshot.status !== 'streaming';

/**
 * Compares the ages of two snapshots. Returns a positive number if the first one is newer. `null` counts as the oldest.
 */
export function compareSnapshotCursors(a: ActorSnapshot | null, b: ActorSnapshot | null): number {
  const [first, second] = [a?.actor_cursor, b?.actor_cursor];
  return (
    (first?.incarnation ?? 0) - (second?.incarnation ?? 0) ||
    (first?.revision ?? 0) - (second?.revision ?? 0)
  );
}

/**
 * Returns the service's record of a command. If the record lacks the ID of the earlier command that this one retries,
 * copies the ID from the local record.
 */
export function addMissingRetriedCommandId(
  commandFromService: ActorCommand,
  localCommand: ActorCommand,
): ActorCommand {
  const retried = localCommand.metadata.retry_of_command_id;
  return retried === undefined || commandFromService.metadata.retry_of_command_id !== undefined
    ? commandFromService
    : {
        ...commandFromService,
        metadata: { ...commandFromService.metadata, retry_of_command_id: retried },
      };
}

const retrySameCommand = (
  { metadata: held }: ActorCommand,
  { metadata: published }: ActorCommand,
) =>
  held.retry_of_command_id !== undefined &&
  held.retry_of_command_id === published.retry_of_command_id;

/**
 * Returns whether both objects describe the same command. Ignores the author, because the cloud service may have
 * recorded a different one.
 */
export function sameActorCommand(local: ActorCommand, published: ActorCommand): boolean {
  if (local === published) return true;
  const isSameRequest =
    local.command_id === published.command_id &&
    local.conversation_id === published.conversation_id &&
    local.kind === published.kind &&
    (local.expected_active_command_id ?? null) === (published.expected_active_command_id ?? null) &&
    (local.target_command_id ?? null) === (published.target_command_id ?? null);
  if (!isSameRequest) return false;
  // When a command is retried, the cloud service may return the content and metadata of the original command. This
  // isn't a conflict.
  if (retrySameCommand(local, published)) return true;
  return (
    local.content === published.content &&
    isSameJson(local.metadata, addMissingRetriedCommandId(published, local).metadata)
  );
}

export const isDelegationCompletion = ({ metadata }: ActorCommand) =>
  metadata.actor_origin === 'delegation_completion';

/** Whether a user wrote the command. Other commands have no row in the transcript and no place in the queue. */
export const isUserVisibleCommand = (command: ActorCommand) =>
  !isDelegationCompletion(command) && command.metadata.actor_origin !== 'background_progress';

/**
 * Returns the ID of the message that answers the command. For a subagent's result, returns the ID of the message that
 * started the subagent.
 */
export function requestTurnIdOf({ command, assistantMessageId }: ActorCommandEntry): string | null {
  const { request_turn_id } = command.metadata;
  return isDelegationCompletion(command) && typeof request_turn_id === 'string' && request_turn_id
    ? request_turn_id
    : assistantMessageId || null;
}

/**
 * Returns the IDs of the files that were attached to a command, or the name of a file that has no ID. Returns `null` if
 * the command has no list of files. Leaves out empty names, which some clients send.
 */
export function getAttachmentNames({ metadata }: ActorCommand): string[] | null {
  const names: unknown = metadata.attachment_filenames;
  return Array.isArray(names) ? names.filter(hasText) : null;
}

/** Returns the command's model if Auto routing has selected it, and null otherwise. */
export const autoModelSelectionOf = ({ metadata }: ActorCommand): ModelSelection | null =>
  (metadata.routing_expected_funding_kind && metadata.model_selection) || null;

/** Whether the command will interrupt the agent after the agent's current step. */
export const isDeferredInterrupt = ({ state, interruptDeferred }: ActorCommandEntry) =>
  state === 'pending' && interruptDeferred;
