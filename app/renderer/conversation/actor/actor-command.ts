import { hasText } from '../../../../base/common/non-empty-text';
import type { ActorCommand, ActorSnapshot } from '../../services/cloud/actors/actor-records';
import type { ModelSelection } from '../../services/cloud/credentials/model-selection';
import type { ActorCommandEntry, ActorCommandState } from './actor-state';
import { isSameJson } from './same-json';

/** What a command and the state of its turn mean. */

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

/** A command's state only ever goes up. */
export const commandStateRank = (state: ActorCommandState) => STATE_RANKS[state];
export const isTerminalCommandState = (state: ActorCommandState) => STATE_RANKS[state] === 3;

export const isTerminalSnapshot = (snapshot: ActorSnapshot | null): snapshot is ActorSnapshot =>
  snapshot !== null && snapshot.status !== 'pending' && snapshot.status !== 'streaming';

/** Above zero when the first one is newer; no snapshot is older than any. */
export function compareSnapshotCursors(a: ActorSnapshot | null, b: ActorSnapshot | null): number {
  const [first, second] = [a?.actor_cursor, b?.actor_cursor];
  return (
    (first?.incarnation ?? 0) - (second?.incarnation ?? 0) ||
    (first?.revision ?? 0) - (second?.revision ?? 0)
  );
}

/** The service's record of a command, with what only this window knows of it. */
export function withRetriedCommand(published: ActorCommand, held: ActorCommand): ActorCommand {
  const retried = held.metadata.retry_of_command_id;
  return retried === undefined || published.metadata.retry_of_command_id !== undefined
    ? published
    : { ...published, metadata: { ...published.metadata, retry_of_command_id: retried } };
}

/** What a repeated turn is told is for the service to say. */
const isSameRepetition = (
  { metadata: held }: ActorCommand,
  { metadata: published }: ActorCommand,
) =>
  held.retry_of_command_id !== undefined &&
  held.retry_of_command_id === published.retry_of_command_id;

/**
 * Whether the service's record is of the command that the window holds. It may take it in another name:
 * a guest's agent speaks for him, also where the host presses what it has suggested.
 */
export function sameActorCommand(held: ActorCommand, published: ActorCommand): boolean {
  return (
    held === published ||
    (held.command_id === published.command_id &&
      held.conversation_id === published.conversation_id &&
      held.kind === published.kind &&
      (held.expected_active_command_id ?? null) ===
        (published.expected_active_command_id ?? null) &&
      (held.target_command_id ?? null) === (published.target_command_id ?? null) &&
      (isSameRepetition(held, published) ||
        (held.content === published.content &&
          isSameJson(held.metadata, withRetriedCommand(published, held).metadata))))
  );
}

export const isDelegationCompletion = ({ metadata }: ActorCommand) =>
  metadata.actor_origin === 'delegation_completion';

/** Whether somebody wrote it: only then it has a row of its own, or a place in the queue. */
export const isUserVisibleCommand = (command: ActorCommand) =>
  !isDelegationCompletion(command) && command.metadata.actor_origin !== 'background_progress';

/** The answer that a turn belongs to: for finished delegations the one that asked for the work. */
export function requestTurnIdOf({ command, assistantMessageId }: ActorCommandEntry): string | null {
  const { request_turn_id } = command.metadata;
  return isDelegationCompletion(command) && typeof request_turn_id === 'string' && request_turn_id
    ? request_turn_id
    : assistantMessageId || null;
}

/** The files that went with it; null without a list. Not every client leaves out empty names. */
export function attachmentNamesOf({ metadata }: ActorCommand): string[] | null {
  const names: unknown = metadata.attachment_filenames;
  return Array.isArray(names) ? names.filter(hasText) : null;
}

/** The model, where Auto routing chose it. */
export const autoModelSelectionOf = ({ metadata }: ActorCommand): ModelSelection | null =>
  (metadata.routing_expected_funding_kind && metadata.model_selection) || null;

/** It waits for the running turn's next step. */
export const isDeferredInterrupt = ({ state, interruptDeferred }: ActorCommandEntry) =>
  state === 'pending' && interruptDeferred;
