import {
  type ConversationCommand,
  type TurnError,
  type TurnReport,
  USER_LEFT_ERROR,
} from '../../runtime-link';
import { endRunningUnits } from './end-running-units';
import {
  type ActorControl,
  type ActorPhase,
  type ActorSnapshot,
  type CommandRecord,
  type CommandState,
  isFinished,
  getRequestTurnId,
} from './records';

/**
 * The conversation's actor: which command runs, which wait, and what the runtime is told. Every change
 * is a pure step from a state and an event to the next state, the records that changed, and messages
 * for the runtime; storing and sending them is the caller's work, in this order.
 */
export interface ActorState {
  readonly conversationId: string;
  readonly revision: number;
  readonly lastActorSequence: number;
  readonly lastExecutionSequence: number;
  readonly active: CommandRecord | null;
  readonly stopping: boolean;
  /** In the order in which they will run. */
  readonly waiting: readonly CommandRecord[];
}

export type ActorEvent =
  | {
      type: 'command';
      command: ConversationCommand;
      userMessageId: string;
      assistantMessageId: string;
      /** What a cancel names, as it is stored. */
      target?: CommandRecord | null;
    }
  /** `finished` is the command's record when its turn is no longer the running one. */
  | { type: 'report'; report: TurnReport; finished: CommandRecord | null }
  | { type: 'steered'; commandId: string; steeringCommandId: string }
  /**
   * The host's runtime is there (again) and names the turns it still answers for, each with the
   * interruptions that its agent has read.
   */
  | { type: 'host-available'; running: ReadonlyMap<string, readonly string[]> }
  /** The host's runtime has just been lost. */
  | { type: 'host-away' }
  /** The host's runtime has been away for too long, or ends as its user has signed out. */
  | { type: 'host-gone'; hasSignedOut?: boolean }
  /** The runtime was told to stop this turn and has not ended it in time. */
  | { type: 'stop-overdue'; commandId: string }
  /** One person's prompts may not begin any more or, with null, nothing may that was sent until now. */
  | { type: 'withdrawn'; authorId: string | null }
  /** The conversation is out of the archive again. */
  | { type: 'brought-back' };

export type RuntimeOrder =
  | { type: 'start'; record: CommandRecord }
  | { type: 'steer'; turnId: string; command: ConversationCommand }
  | { type: 'stop'; turnId: string };

export interface ActorStep {
  state: ActorState;
  /** Records to store; control commands among them are stored and never published. */
  changed: CommandRecord[];
  orders: RuntimeOrder[];
  /** For a command: its record. */
  accepted: CommandRecord | null;
}

/** What the step may know of the world around the actor. */
export interface StepConditions {
  now: number;
  /** Whether the host's runtime takes orders. */
  hostReachable: boolean;
  /** Nothing begins in an archived conversation. */
  isArchived?: boolean;
}

export function createActorState(conversationId: string): ActorState {
  return {
    conversationId,
    revision: 0,
    lastActorSequence: 0,
    lastExecutionSequence: 0,
    active: null,
    stopping: false,
    waiting: [],
  };
}

export function getActorPhase(state: ActorState): ActorPhase {
  if (state.active) return state.stopping ? 'stopping' : 'running';
  // Without a turn, commands wait only while the host's runtime is away, and in the archive.
  return state.waiting.length > 0 ? 'blocked' : 'idle';
}

export function getActorControl(state: ActorState): ActorControl {
  return {
    protocol_version: 1,
    conversation_id: state.conversationId,
    revision: state.revision,
    phase: getActorPhase(state),
    active_command_id: state.active?.command.command_id ?? null,
    pending_command_ids: state.waiting.map((record) => record.command.command_id),
    reserved_interrupt_command_id:
      state.waiting.find((record) => record.interrupt_reserved)?.command.command_id ?? null,
  };
}

/** Interruptions run before prompts, the reserved one first; otherwise the order of acceptance holds. */
export function compareWaitingCommands(a: CommandRecord, b: CommandRecord): number {
  if (a.interrupt_reserved !== b.interrupt_reserved) return a.interrupt_reserved ? -1 : 1;
  const since = (record: CommandRecord) => record.steers?.since ?? Number.POSITIVE_INFINITY;
  if (since(a) !== since(b)) return since(a) < since(b) ? -1 : 1;
  return a.actor_sequence - b.actor_sequence;
}

export const isControlCommand = (command: ConversationCommand) =>
  command.kind === 'cancel' || command.kind === 'promote_interrupt';

/** Not what the service itself says to an agent. */
export const isUserPrompt = (command: ConversationCommand) =>
  !isControlCommand(command) && command.metadata.actor_origin === undefined;

const FINAL_STATES = {
  completed: 'processed',
  interrupted: 'interrupted',
  canceled: 'canceled',
  failed: 'failed',
} as const satisfies Record<string, CommandState>;

const OWNER_LOST = {
  code: 'actor_owner_lost',
  message: 'The runtime stopped before this turn finished.',
  retryable: false,
};

const STOP_UNCONFIRMED =
  'The host running this chat lost its connection. Still confirming that this turn has stopped.';

/** How far the stop of a turn has come, for its readers. */
const stopProgress = ({ hostReachable }: StepConditions) =>
  hostReachable
    ? { stop_phase: 'stopping' }
    : { stop_phase: 'cleanup_pending', stop_recovery_message: STOP_UNCONFIRMED };

function withoutStopProgress(metadata: Record<string, unknown> = {}): Record<string, unknown> {
  const { stop_phase, stop_recovery_message, ...rest } = metadata;
  return rest;
}

/** One step under way: a copy of the state that the rules below change. */
class Step {
  revision: number;
  lastActorSequence: number;
  lastExecutionSequence: number;
  active: CommandRecord | null;
  stopping: boolean;
  waiting: readonly CommandRecord[];
  readonly changed = new Map<string, CommandRecord>();
  readonly orders: RuntimeOrder[] = [];
  accepted: CommandRecord | null = null;

  constructor(
    readonly before: ActorState,
    readonly conditions: StepConditions,
  ) {
    // Snapshots written in this step carry the revision that the step will have.
    this.revision = before.revision + 1;
    this.lastActorSequence = before.lastActorSequence;
    this.lastExecutionSequence = before.lastExecutionSequence;
    this.active = before.active;
    this.stopping = before.stopping;
    this.waiting = before.waiting;
  }

  get time(): string {
    return new Date(this.conditions.now).toISOString();
  }

  save(record: CommandRecord): CommandRecord {
    this.changed.set(record.command.command_id, record);
    return record;
  }

  wait(record: CommandRecord): void {
    this.save(record);
    const last = this.waiting[this.waiting.length - 1];
    const rest = this.waiting.filter(
      (other) => other.command.command_id !== record.command.command_id,
    );
    rest.push(record);
    // The common case, a prompt behind others, needs no sorting.
    if (last && compareWaitingCommands(last, record) > 0) rest.sort(compareWaitingCommands);
    this.waiting = rest;
  }

  leaveQueue(commandId: string): void {
    this.waiting = this.waiting.filter((record) => record.command.command_id !== commandId);
  }

  finish(): ActorStep {
    this.startNextCommand();
    const control =
      this.active?.command.command_id !== this.before.active?.command.command_id ||
      this.stopping !== this.before.stopping ||
      this.waiting !== this.before.waiting;
    const published = [...this.changed.values()].some(
      (record) => !isControlCommand(record.command),
    );
    return {
      state: {
        conversationId: this.before.conversationId,
        revision: control || published ? this.revision : this.before.revision,
        lastActorSequence: this.lastActorSequence,
        lastExecutionSequence: this.lastExecutionSequence,
        active: this.active,
        stopping: this.stopping,
        waiting: this.waiting,
      },
      changed: [...this.changed.values()],
      orders: this.orders,
      accepted: this.accepted
        ? (this.changed.get(this.accepted.command.command_id) ?? this.accepted)
        : null,
    };
  }

  /** Starts what can start now, and hands the running turn the next interruption meant for it. */
  private startNextCommand(): void {
    if (!this.conditions.hostReachable) return;
    const next = this.waiting[0];
    if (!this.active && next && !this.conditions.isArchived) {
      this.waiting = this.waiting.slice(1);
      this.active = this.save({
        ...next,
        state: 'processing',
        execution_sequence: ++this.lastExecutionSequence,
        interrupt_reserved: false,
        interrupt_deferred: false,
        turn_started_at: this.time,
      });
      this.orders.push({ type: 'start', record: this.active });
    }
    const turn = this.active;
    if (!turn || this.stopping || this.waiting[0]?.interrupt_reserved) return;
    const steering = this.waiting.find(
      (record) => record.steers?.command_id === turn.command.command_id,
    );
    if (!steering) return;
    this.wait({ ...steering, interrupt_reserved: true, interrupt_deferred: true });
    this.steer(steering.command);
  }

  steer(command: ConversationCommand): void {
    if (this.active) {
      this.orders.push({ type: 'steer', turnId: this.active.command.command_id, command });
    }
  }

  /** A turn that has not reported yet has no answer to say it in; the actor's phase tells it. */
  showStopProgress(): void {
    const held = this.active?.snapshot;
    if (!this.active || !held || !this.stopping) return;
    const metadata = { ...withoutStopProgress(held.metadata), ...stopProgress(this.conditions) };
    this.active = this.save({
      ...this.active,
      snapshot: { ...held, ...this.snapshot(this.active, held.message_revision), metadata },
    });
  }

  endTurn(state: CommandState, snapshot: ActorSnapshot | null): void {
    if (!this.active) return;
    const startedAt = Date.parse(this.active.turn_started_at ?? this.time);
    this.save({
      ...this.active,
      state,
      snapshot,
      turn_elapsed_ms: Math.max(0, this.conditions.now - startedAt),
    });
    if (state === 'canceled') this.cancelWaitingResults(getRequestTurnId(this.active));
    this.active = null;
    this.stopping = false;
  }

  /** Whoever stopped a turn does not want it to go on with what other agents have found. */
  cancelWaitingResults(requestTurn: string): void {
    for (const record of this.waiting) {
      if (isUserPrompt(record.command) || getRequestTurnId(record) !== requestTurn) continue;
      this.leaveQueue(record.command.command_id);
      this.save({ ...record, state: 'canceled' });
    }
  }

  /** Ends the turn without its runtime: what it had reported stays. */
  endAbandonedTurn(status: 'canceled' | 'failed', error: TurnError = OWNER_LOST): void {
    const turn = this.active;
    if (!turn) return;
    const failure = status === 'failed' ? { type: 'error', data: { ...error } } : null;
    const held = turn.snapshot;
    this.endTurn(
      FINAL_STATES[status],
      held || failure
        ? {
            ...this.snapshot(turn, held?.message_revision ?? 0),
            status,
            units: [
              ...endRunningUnits(held?.units ?? [], status, this.time),
              ...(failure ? [failure] : []),
            ],
            error: failure ? error.message : null,
            metadata: withoutStopProgress(held?.metadata),
          }
        : null,
    );
  }

  snapshot(
    record: CommandRecord,
    messageRevision: number,
  ): Omit<ActorSnapshot, 'status' | 'units' | 'error' | 'metadata'> {
    return {
      conversation_id: this.before.conversationId,
      command_id: record.command.command_id,
      execution_sequence: record.execution_sequence ?? 0,
      user_message_id: record.user_message_id,
      assistant_message_id: record.assistant_message_id,
      updated_at: this.time,
      actor_cursor: { incarnation: 1, revision: this.revision },
      message_revision: messageRevision,
    };
  }
}

function acceptCommand(step: Step, event: Extract<ActorEvent, { type: 'command' }>): void {
  const { command } = event;
  const sequence = ++step.lastActorSequence;
  const control = isControlCommand(command);
  const record: CommandRecord = {
    command,
    actor_sequence: sequence,
    execution_sequence: null,
    state: control ? 'processed' : 'pending',
    user_message_id: control ? '' : event.userMessageId,
    assistant_message_id: control ? '' : event.assistantMessageId,
    interrupt_reserved: false,
    interrupt_deferred: false,
    delivered_to_command_id: null,
    latest_promotion_outcome: null,
    snapshot: null,
    turn_started_at: null,
    turn_elapsed_ms: null,
    steers:
      command.kind === 'interrupt'
        ? { command_id: command.expected_active_command_id ?? null, since: sequence }
        : null,
    promotion_applied: null,
  };
  step.accepted = record;
  if (!control) {
    step.wait(record);
    return;
  }
  const targetId = command.target_command_id;
  const target = step.waiting.find((waiting) => waiting.command.command_id === targetId);
  if (command.kind === 'promote_interrupt') {
    const turnId = step.active?.command.command_id;
    const applied =
      target !== undefined &&
      !target.interrupt_reserved &&
      !step.stopping &&
      turnId !== undefined &&
      turnId === command.expected_active_command_id;
    step.accepted = step.save({ ...record, promotion_applied: applied });
    if (!target) return;
    const outcome = { applied, actor_sequence: sequence };
    step.wait({
      ...target,
      latest_promotion_outcome: outcome,
      steers: applied ? { command_id: turnId, since: sequence } : target.steers,
    });
    return;
  }
  step.save(record);
  if (target) {
    // The agent may have read a reserved interruption already: only the turn's end takes it back.
    if (target.interrupt_reserved) return;
    step.leaveQueue(target.command.command_id);
    step.save({ ...target, state: 'canceled', canceled_by: command.author_id });
  } else if (step.active && step.active.command.command_id === targetId && !step.stopping) {
    if (step.conditions.hostReachable) {
      step.stopping = true;
      step.showStopProgress();
      step.orders.push({ type: 'stop', turnId: targetId });
    } else {
      step.endAbandonedTurn('canceled');
    }
  } else if (event.target && wasTakenFrom(command.author_id, event.target)) {
    // He agrees: his other computers need not offer it again.
    step.save({ ...event.target, canceled_by: command.author_id });
  }
}

/** Whether somebody else has removed what this person had in the queue. */
const wasTakenFrom = (authorId: string, record: CommandRecord): boolean =>
  record.state === 'canceled' &&
  record.execution_sequence === null &&
  record.command.author_id === authorId &&
  record.canceled_by !== authorId;

function applyReport(step: Step, event: Extract<ActorEvent, { type: 'report' }>): void {
  const { report } = event;
  const running = step.active?.command.command_id === report.command_id ? step.active : null;
  const record = running ?? event.finished;
  if (!record || report.revision <= (record.snapshot?.message_revision ?? 0)) return;
  for (const id of report.steering_command_ids ?? []) takeIn(step, report.command_id, id);
  const units =
    report.error && !report.units.some((unit) => unit.type === 'error')
      ? [...report.units, { type: 'error', data: { ...report.error } }]
      : report.units;
  const snapshot: ActorSnapshot = {
    ...step.snapshot(record, report.revision),
    status: report.status,
    units,
    error: report.error?.message ?? null,
    metadata: report.metadata,
  };
  if (!running) {
    // An ended turn can still gain its suggestions; how it ended stays.
    if (isFinished(record.state) && record.snapshot?.status === report.status) {
      step.save({ ...record, snapshot });
    }
  } else if (report.status === 'streaming') {
    step.active = step.save({ ...running, snapshot });
    step.showStopProgress();
  } else {
    step.endTurn(FINAL_STATES[report.status], snapshot);
  }
}

/** A turn's agent has read an interruption: it belongs to that turn, even if that has ended since. */
function takeIn(step: Step, turnId: string, steeringId: string): void {
  const record = step.waiting.find((waiting) => waiting.command.command_id === steeringId);
  if (!record?.interrupt_reserved) return;
  step.leaveQueue(steeringId);
  step.save({
    ...record,
    state: 'processed',
    execution_sequence: ++step.lastExecutionSequence,
    delivered_to_command_id: turnId,
    interrupt_reserved: false,
    interrupt_deferred: false,
  });
}

function resumeWithHost(step: Step, running: ReadonlyMap<string, readonly string[]>): void {
  for (const [turnId, read] of running) for (const id of read) takeIn(step, turnId, id);
  const turn = step.active;
  if (!turn) return;
  const turnId = turn.command.command_id;
  if (running.has(turnId)) {
    // The last orders may have been lost with the connection; the runtime drops what it knows.
    if (step.stopping) {
      step.orders.push({ type: 'stop', turnId });
      step.showStopProgress();
    }
    const reserved = step.waiting.find((record) => record.interrupt_reserved);
    if (reserved) step.steer(reserved.command);
  } else if (step.stopping) {
    step.endAbandonedTurn('canceled');
  } else if (turn.snapshot) {
    step.endAbandonedTurn('failed');
  } else {
    // Never reported, so its agent has done nothing yet.
    step.orders.push({ type: 'start', record: turn });
  }
}

function withdraw(step: Step, authorId: string | null): void {
  const concerned = (record: CommandRecord) =>
    authorId === null || record.command.author_id === authorId;
  for (const record of step.waiting.filter(concerned)) {
    step.leaveQueue(record.command.command_id);
    step.save({
      ...record,
      state: 'canceled',
      interrupt_reserved: false,
      interrupt_deferred: false,
    });
  }
  const turn = step.active;
  if (!turn || !concerned(turn)) return;
  const { hostReachable } = step.conditions;
  // A runtime that comes back would be given a turn anew of which it never told anything.
  const mayBegin = !hostReachable && !turn.snapshot;
  if (authorId !== null && !mayBegin) return;
  if (hostReachable) step.orders.push({ type: 'stop', turnId: turn.command.command_id });
  step.endAbandonedTurn('canceled');
}

export function applyActorEvent(state: ActorState, event: ActorEvent, around: StepConditions): ActorStep {
  const step = new Step(state, around);
  switch (event.type) {
    case 'command':
      acceptCommand(step, event);
      break;
    case 'report':
      applyReport(step, event);
      break;
    case 'steered':
      takeIn(step, event.commandId, event.steeringCommandId);
      break;
    case 'host-available':
      resumeWithHost(step, event.running);
      break;
    case 'host-away':
      if (!around.hostReachable) step.showStopProgress();
      break;
    case 'host-gone':
      if (around.hostReachable) break;
      if (step.stopping) step.endAbandonedTurn('canceled');
      else if (step.active?.snapshot) {
        step.endAbandonedTurn('failed', event.hasSignedOut ? USER_LEFT_ERROR : OWNER_LOST);
      }
      break;
    case 'stop-overdue':
      if (step.stopping && step.active?.command.command_id === event.commandId) {
        step.endAbandonedTurn('canceled');
      }
      break;
    case 'withdrawn':
      withdraw(step, event.authorId);
      break;
    case 'brought-back':
      break;
  }
  return step.finish();
}
