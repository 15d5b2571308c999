import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import { isDeferredInterrupt, isTerminalCommandState, isUserVisibleCommand } from './actor-command';
import type { ActorCommandEntry, ConversationActorState } from './actor-state';
import { withChanges } from './with-changes';

/** Whether the actor will probably queue a new command instead of running it at once. */
export function wouldQueueLocally(
  { control }: ConversationActorState,
  command: Pick<ActorCommand, 'kind' | 'expected_active_command_id'>,
): boolean {
  if (!control) return false;
  switch (command.kind) {
    case 'send':
      return (
        control.phase !== 'idle' ||
        Boolean(control.active_command_id) ||
        control.pending_command_ids.length > 0
      );
    case 'interrupt':
      return !canInterruptNow(control, command);
    default:
      return false;
  }
}

const canInterruptNow = (
  control: ConversationActorState['control'],
  command: Pick<ActorCommand, 'expected_active_command_id'>,
) =>
  control?.phase === 'running' &&
  control.active_command_id === (command.expected_active_command_id ?? null) &&
  !control.reserved_interrupt_command_id;

/** Returns the IDs of all commands that are queued or being deleted from the queue. The transcript hides them. */
export function queuedCommandIds({
  commandsById,
  control,
}: ConversationActorState): ReadonlySet<string> {
  const pendingIds = new Set(control?.pending_command_ids);
  const isIdle = control?.phase === 'idle' && !control.active_command_id;
  // An idle agent runs the first pending command at once, so this command doesn't count as queued.
  const nextId = isIdle ? control.pending_command_ids[0] : null;

  const isWaiting = (id: string, { state, optimisticQueued }: ActorCommandEntry) => {
    if (state === 'submitting') return optimisticQueued;
    return state === 'pending' && (optimisticQueued || pendingIds.has(id));
  };
  const isAboutToRun = (id: string, { command, interruptReserved }: ActorCommandEntry) =>
    id === nextId ||
    id === control?.reserved_interrupt_command_id ||
    interruptReserved ||
    (command.kind === 'interrupt' && canInterruptNow(control, command));

  const queuedIds = new Set<string>();
  for (const [id, entry] of commandsById) {
    const isBeingDeleted = entry.queueMutation === 'deleting';
    const isQueued = isWaiting(id, entry) && !isAboutToRun(id, entry);
    if (isQueued || isBeingDeleted || isDeferredInterrupt(entry)) queuedIds.add(id);
  }
  return queuedIds;
}

function compareQueued(a: ActorCommandEntry, b: ActorCommandEntry): number {
  if (a.actorSequence === null && b.actorSequence === null) return a.localOrdinal - b.localOrdinal;
  if (a.actorSequence === null) return 1;
  if (b.actorSequence === null) return -1;
  return a.actorSequence - b.actorSequence;
}

/** Returns the queued prompts, next one first. Leaves out prompts that are hidden from the user. */
export function listQueuedCommands(state: ConversationActorState): ActorCommandEntry[] {
  return [...queuedCommandIds(state)]
    .flatMap((id) => state.commandsById.get(id) ?? [])
    .filter(
      ({ command, queueMutation }) => isUserVisibleCommand(command) && queueMutation !== 'deleting',
    )
    .sort(compareQueued);
}

/** Returns the state with one command's entry changed, or the same object if the entry is missing or stays the same. */
export function updateCommandEntry(
  state: ConversationActorState,
  commandId: string,
  change: (entry: ActorCommandEntry) => ActorCommandEntry,
): ConversationActorState {
  const entry = state.commandsById.get(commandId);
  const changed = entry && change(entry);
  return !changed || changed === entry
    ? state
    : { ...state, commandsById: new Map(state.commandsById).set(commandId, changed) };
}

const promotionSequence = ({ latestPromotionOutcome }: ActorCommandEntry) =>
  latestPromotionOutcome?.actor_sequence ?? 0;

export const setQueueMutation = (
  state: ConversationActorState,
  commandId: string,
  queueMutation: ActorCommandEntry['queueMutation'],
): ConversationActorState =>
  updateCommandEntry(state, commandId, (entry) =>
    isTerminalCommandState(entry.state)
      ? entry
      : withChanges(entry, {
          queueMutation,
          steeringIntent: null,
          queueMutationPromotionSequence:
            queueMutation === 'steering' ? promotionSequence(entry) : null,
        }),
  );

/** Records that the user wants to send a queued prompt to the agent during the running turn. */
export function markQueuedPromptToSendNow(
  state: ConversationActorState,
  queuedCommandId: string,
  sendRequestId?: string,
): ConversationActorState {
  const steering = setQueueMutation(state, queuedCommandId, 'steering');
  // The prompt has already been processed or removed.
  if (steering === state) return state;
  return updateCommandEntry(steering, queuedCommandId, (entry) => ({
    ...entry,
    steeringIntent: {
      activeCommandId: state.control?.active_command_id ?? null,
      // The ID stays the same if the request is repeated, so that the service handles it only once.
      requestId: sendRequestId ?? `promote:${queuedCommandId}:${promotionSequence(entry)}`,
      dispatched: false,
    },
  }));
}
