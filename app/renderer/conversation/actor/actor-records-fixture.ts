/*
 * Builds complete records from a few facts and runs them through the real reducer. Each builder
 * fills in defaults that the caller can override, and the larger builders nest the smaller ones: a
 * projection holds records and a control, and a record holds a command. `stateAfter` then folds
 * events and projections into a state.
 */
import type {
  ActorCommand,
  ActorCommandRecord,
  ActorControl,
  ActorProjection,
  ActorSnapshot,
  SnapshotUnit,
} from '../../services/cloud/actors/actor-records';
import {
  type ActorProjectionEvent,
  actorProjectionReducer,
  createConversationActorState,
} from './actor-projection-reducer';
import type { ConversationActorState } from './actor-state';

/** Creates records as the cloud service sends them, for the conversation "c1". */

export const command = (id: string, facts: Partial<ActorCommand> = {}): ActorCommand => ({
  command_id: id,
  conversation_id: 'c1',
  kind: 'send',
  author_id: 'ann',
  content: `Prompt ${id}`,
  created_at: '2026-01-01T00:00:00.000Z',
  metadata: {},
  ...facts,
});

export const text = (content: string): SnapshotUnit => ({ type: 'text', data: { text: content } });

/**
 * The revision sets the text and the cursor together, so a higher revision yields a newer answer
 * with different content.
 */
export const snapshot = (
  id: string,
  revision: number,
  facts: Partial<ActorSnapshot> = {},
): ActorSnapshot => ({
  conversation_id: 'c1',
  command_id: id,
  execution_sequence: 1,
  user_message_id: `${id}-user`,
  assistant_message_id: `${id}-answer`,
  status: 'streaming',
  units: [text(`Answer ${revision}`)],
  error: null,
  metadata: {},
  updated_at: '2026-01-01T00:01:00.000Z',
  actor_cursor: { incarnation: 1, revision },
  message_revision: revision,
  ...facts,
});

/**
 * `command` comes after the spread, so that partial command facts are completed instead of
 * replacing the whole command. Several records need explicit `actor_sequence` values, as each
 * defaults to 1.
 */
export const record = (
  id: string,
  facts: Omit<Partial<ActorCommandRecord>, 'command'> & { command?: Partial<ActorCommand> } = {},
): ActorCommandRecord => ({
  actor_sequence: 1,
  execution_sequence: null,
  state: 'pending',
  user_message_id: `${id}-user`,
  assistant_message_id: `${id}-answer`,
  interrupt_reserved: false,
  snapshot: null,
  ...facts,
  command: command(id, facts.command),
});

export const control = (revision: number, facts: Partial<ActorControl> = {}): ActorControl => ({
  protocol_version: 1,
  conversation_id: 'c1',
  revision,
  phase: 'idle',
  active_command_id: null,
  pending_command_ids: [],
  reserved_interrupt_command_id: null,
  ...facts,
});

export const projection = (
  revision: number,
  commands: ActorCommandRecord[],
  facts: Omit<Partial<ActorProjection>, 'control'> & { control?: Partial<ActorControl> } = {},
): ActorProjection => ({
  protocol_version: 1,
  conversation_id: 'c1',
  kind: 'checkpoint',
  has_more: false,
  commands,
  ...facts,
  control: control(revision, facts.control),
});

/**
 * By default a frame directly follows the revision before it: frame 5 applies to a state at
 * revision 4, but at revision 2 it makes the reducer request a sync, as 4 > 2.
 */
export const frame = (
  revision: number,
  commands: ActorCommandRecord[],
  facts: Parameters<typeof projection>[2] = {},
) => projection(revision, commands, { kind: 'frame', prev_revision: revision - 1, ...facts });

/**
 * Projections have no `type` field, which tells them apart from events, and are wrapped as live
 * updates. Pass an earlier result as `state` to continue from it.
 */
export const stateAfter = (
  events: (ActorProjectionEvent | ActorProjection)[],
  state: ConversationActorState = createConversationActorState('c1'),
): ConversationActorState =>
  events.reduce(
    (before, event) =>
      actorProjectionReducer(
        before,
        'type' in event ? event : { type: 'projection_applied', projection: event },
      ),
    state,
  );
