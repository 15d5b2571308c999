import {
  type ConversationCommand,
  type TurnError,
  type TurnReport,
  USER_LEFT_ERROR,
} from '../../runtime-link';
import { markRunningStepsAsEnded } from './end-running-units';
import {
  type ActorControl,
  type ActorPhase,
  type ActorSnapshot,
  type CommandRecord,
  type CommandState,
  getIdOfFirstAnswerToPrompt,
  isFinished,
} from './records';

/**
 * The conversation actor decides which command runs, which ones wait, and what the agent runtime has to do. Each change
 * is a pure function: from a state and an event, it computes the next state, the changed records, and the orders for
 * the runtime. The caller stores the records first, and then sends the orders.
 */
export interface ActorState {
  readonly conversationId: string;
  readonly revision: number;
  readonly lastActorSequence: number;
  readonly lastExecutionSequence: number;
  readonly active: CommandRecord | null;
  readonly stopping: boolean;
  /** The waiting commands, in the order in which they will run. */
  readonly waiting: readonly CommandRecord[];
}

export type ActorEvent =
  | {
      type: 'command';
      command: ConversationCommand;
      userMessageId: string;
      assistantMessageId: string;
      /** The stored record of the command that this command cancels or changes. */
      target?: CommandRecord | null;
    }
  /**
   * A runtime's report about a turn. If the turn has already ended, `finished` is the stored record of the command that
   * started the turn. Otherwise, `finished` is null.
   */
  | { type: 'report'; report: TurnReport; finished: CommandRecord | null }
  | { type: 'steered'; commandId: string; steeringCommandId: string }
  /**
   * The host's runtime has connected. `running` contains the turns that it is still running, each with the steering
   * messages that its agent has already read.
   */
  | { type: 'host-available'; running: ReadonlyMap<string, readonly string[]> }
  /** The connection to the host's runtime was just lost. */
  | { type: 'host-away' }
  /** The host's runtime has been disconnected for too long, or its user has signed out. */
  | { type: 'host-gone'; hasSignedOut?: boolean }
  /** A runtime has not stopped this turn in time. */
  | { type: 'stop-overdue'; commandId: string }
  /**
   * An author has lost access, so the waiting prompts of this author must be canceled. If `authorId` is null, all
   * prompts and the running turn must be canceled.
   */
  | { type: 'withdrawn'; authorId: string | null }
  /** The conversation was restored from the archive. */
  | { type: 'brought-back' };

export type RuntimeInstruction =
  | { type: 'start'; record: CommandRecord }
  | { type: 'steer'; turnId: string; command: ConversationCommand }
  | { type: 'stop'; turnId: string };

export interface ActorStep {
  state: ActorState;
  /** The records to store. They include control commands, although subscribers don't receive those. */
  changed: CommandRecord[];
  orders: RuntimeInstruction[];
  /** The record of the command that has caused this step, or null if the step wasn't caused by a command. */
  accepted: CommandRecord | null;
}

export interface StepConditions {
  now: number;
  hostReachable: boolean;
  /** Whether the conversation is archived, so that no new turn may start. */
  isArchived?: boolean;
}

export function createInitialActorState(conversationId: string): ActorState {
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

export function getConversationPhase(state: ActorState): ActorPhase {
  if (state.active) return state.stopping ? 'stopping' : 'running';
  // No turn is running. If prompts are waiting nevertheless, the actor is blocked, because the host is disconnected or
  // the conversation is archived.
  return state.waiting.length > 0 ? 'blocked' : 'idle';
}

export function getCommandQueueStatus(conversationState: ActorState): ActorControl {
  return {
    protocol_version: 1,
    conversation_id: conversationState.conversationId,
    revision: conversationState.revision,
    phase: getConversationPhase(conversationState),
    active_command_id: conversationState.active?.command.command_id ?? null,
    pending_command_ids: conversationState.waiting.map((record) => record.command.command_id),
    reserved_interrupt_command_id:
      conversationState.waiting.find((record) => record.interrupt_reserved)?.command.command_id ??
      null,
  };
}

/**
 * Compares two waiting commands by the order in which they will run: first the steering message that was already sent
 * to the runtime, then other steering messages, then prompts. Each group is sorted by arrival.
 */
export function compareByExecutionOrder(a: CommandRecord, b: CommandRecord): number {
  if (a.interrupt_reserved !== b.interrupt_reserved) return a.interrupt_reserved ? -1 : 1;
  const steeringPositionA = a.steers?.since ?? Number.POSITIVE_INFINITY;
  const steeringPositionB = b.steers?.since ?? Number.POSITIVE_INFINITY;
  if (steeringPositionA !== steeringPositionB)
    return steeringPositionA < steeringPositionB ? -1 : 1;
  return a.actor_sequence - b.actor_sequence;
}

export const isCancelOrInterruptCommand = (command: ConversationCommand) =>
  command.kind === 'cancel' || command.kind === 'promote_interrupt';

/**
 * Returns whether a command is a prompt that a user has written. The service itself also sends prompts to agents, such
 * as the results of subagents.
 */
export const isUserPrompt = (command: ConversationCommand) =>
  !isCancelOrInterruptCommand(command) && command.metadata.actor_origin === undefined;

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
  'The host’s computer lost its connection, but the agent may still be working.';

/**
 * Returns the status to show while a turn is being stopped. Warns if the host is disconnected, because the agent may
 * still be working.
 */
const stopProgress = ({ hostReachable }: StepConditions) =>
  hostReachable
    ? { stop_phase: 'stopping' }
    : { stop_phase: 'cleanup_pending', stop_recovery_message: STOP_UNCONFIRMED };

function withoutStopProgress(metadata: Record<string, unknown> = {}): Record<string, unknown> {
  const { stop_phase, stop_recovery_message, ...rest } = metadata;
  return rest;
}

/** A step of the actor while it is being computed. It changes a copy of the actor's state. */
class Step {
  revision: number;
  lastActorSequence: number;
  lastExecutionSequence: number;
  active: CommandRecord | null;
  stopping: boolean;
  waiting: readonly CommandRecord[];
  readonly changed = new Map<string, CommandRecord>();
  readonly orders: RuntimeInstruction[] = [];
  accepted: CommandRecord | null = null;

  constructor(
    readonly before: ActorState,
    readonly conditions: StepConditions,
  ) {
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
    const lastWaiting = this.waiting[this.waiting.length - 1];
    const otherWaiting = this.waiting.filter(
      (other) => other.command.command_id !== record.command.command_id,
    );
    otherWaiting.push(record);
    // Sorts the queue only if necessary, because most prompts belong at its end.
    if (lastWaiting && compareByExecutionOrder(lastWaiting, record) > 0)
      otherWaiting.sort(compareByExecutionOrder);
    this.waiting = otherWaiting;
  }

  leaveQueue(commandId: string): void {
    this.waiting = this.waiting.filter((record) => record.command.command_id !== commandId);
  }

  finish(): ActorStep {
    this.startNextCommand();
    const changed = [...this.changed.values()];
    const hasQueueChanged =
      this.active?.command.command_id !== this.before.active?.command.command_id ||
      this.stopping !== this.before.stopping ||
      this.waiting !== this.before.waiting;
    const hasPromptChanged = changed.some((record) => !isCancelOrInterruptCommand(record.command));
    const acceptedId = this.accepted?.command.command_id;
    return {
      state: {
        conversationId: this.before.conversationId,
        revision: hasQueueChanged || hasPromptChanged ? this.revision : this.before.revision,
        lastActorSequence: this.lastActorSequence,
        lastExecutionSequence: this.lastExecutionSequence,
        active: this.active,
        stopping: this.stopping,
        waiting: this.waiting,
      },
      changed,
      orders: this.orders,
      accepted: (acceptedId && this.changed.get(acceptedId)) || this.accepted,
    };
  }

  /** Starts the next command if no turn is running. Otherwise, sends the next steering message to the running turn. */
  private startNextCommand(): void {
    if (!this.conditions.hostReachable) return;
    const nextCommand = this.waiting[0];
    if (!this.active && nextCommand && !this.conditions.isArchived) {
      this.waiting = this.waiting.slice(1);
      this.active = this.save({
        ...nextCommand,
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

  /** Shows in the turn's answer that the turn is being stopped. Does nothing if there is no answer yet. */
  showStopProgress(): void {
    const turn = this.active;
    if (!turn?.snapshot || !this.stopping) return;
    const snapshot: ActorSnapshot = {
      ...turn.snapshot,
      ...this.createSnapshotHeader(turn, turn.snapshot.message_revision),
      metadata: {
        ...withoutStopProgress(turn.snapshot.metadata),
        ...stopProgress(this.conditions),
      },
    };
    this.active = this.save({ ...turn, snapshot });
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
    if (state === 'canceled') this.cancelWaitingResults(getIdOfFirstAnswerToPrompt(this.active));
    this.active = null;
    this.stopping = false;
  }

  /** When a turn is stopped, cancels the queued prompts that contain the results of its subagents. */
  cancelWaitingResults(requestTurn: string): void {
    for (const record of this.waiting) {
      if (isUserPrompt(record.command) || getIdOfFirstAnswerToPrompt(record) !== requestTurn)
        continue;
      this.leaveQueue(record.command.command_id);
      this.save({ ...record, state: 'canceled' });
    }
  }

  /**
   * Ends the running turn without waiting for a final report from its runtime. Keeps everything that the runtime has
   * reported so far.
   */
  endAbandonedTurn(status: 'canceled' | 'failed', error: TurnError = OWNER_LOST): void {
    const turn = this.active;
    if (!turn) return;
    const hasFailed = status === 'failed';
    if (!turn.snapshot && !hasFailed) {
      this.endTurn(FINAL_STATES[status], null);
      return;
    }
    const units = markRunningStepsAsEnded(turn.snapshot?.units ?? [], status, this.time);
    if (hasFailed) units.push({ type: 'error', data: { ...error } });
    this.endTurn(FINAL_STATES[status], {
      ...this.createSnapshotHeader(turn, turn.snapshot?.message_revision ?? 0),
      status,
      units,
      error: hasFailed ? error.message : null,
      metadata: withoutStopProgress(turn.snapshot?.metadata),
    });
  }

  /** Creates the part of a turn's snapshot that doesn't depend on the agent's answer. */
  createSnapshotHeader(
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

type CommandEvent = Extract<ActorEvent, { type: 'command' }>;

/**
 * Creates the record of a new command. Control commands, such as cancellations, are complete immediately and have no
 * messages.
 */
function createCommandRecord(event: CommandEvent, sequence: number): CommandRecord {
  const { command } = event;
  const isControl = isCancelOrInterruptCommand(command);
  return {
    command,
    actor_sequence: sequence,
    execution_sequence: null,
    state: isControl ? 'processed' : 'pending',
    user_message_id: isControl ? '' : event.userMessageId,
    assistant_message_id: isControl ? '' : event.assistantMessageId,
    interrupt_reserved: false,
    interrupt_deferred: false,
    delivered_to_command_id: null,
    latest_promotion_outcome: null,
    snapshot: null,
    turn_started_at: null,
    turn_elapsed_ms: null,
    // If the user has sent the message to steer the running turn, `steers` contains the ID of that turn. `since`
    // determines the order of such messages.
    steers:
      command.kind === 'interrupt'
        ? { command_id: command.expected_active_command_id ?? null, since: sequence }
        : null,
    promotion_applied: null,
  };
}

function acceptCommand(step: Step, event: CommandEvent): void {
  const record = createCommandRecord(event, ++step.lastActorSequence);
  step.accepted = record;
  if (record.command.kind === 'promote_interrupt') {
    promoteToSteering(step, record);
  } else if (record.command.kind === 'cancel') {
    step.save(record);
    cancelTarget(step, event);
  } else {
    step.wait(record);
  }
}

const findWaitingTarget = (step: Step, { target_command_id }: ConversationCommand) =>
  step.waiting.find((record) => record.command.command_id === target_command_id);

/** Turns a waiting prompt into a steering message for the running turn, if that is still possible. */
function promoteToSteering(step: Step, request: CommandRecord): void {
  const sequence = request.actor_sequence;
  const waitingPrompt = findWaitingTarget(step, request.command);
  const turnId = step.active?.command.command_id;
  const isExpectedTurn =
    turnId !== undefined && turnId === request.command.expected_active_command_id;
  const canPromote =
    isExpectedTurn &&
    !step.stopping &&
    waitingPrompt !== undefined &&
    !waitingPrompt.interrupt_reserved;
  step.accepted = step.save({ ...request, promotion_applied: canPromote });
  if (!waitingPrompt) return;
  // Stores the result of the steering request with the waiting prompt, even if the request was refused.
  step.wait({
    ...waitingPrompt,
    latest_promotion_outcome: { applied: canPromote, actor_sequence: sequence },
    steers: canPromote ? { command_id: turnId, since: sequence } : waitingPrompt.steers,
  });
}

/** Removes a waiting prompt from the queue, or stops the running turn. */
function cancelTarget(step: Step, { command, target: storedTarget }: CommandEvent): void {
  const waitingTarget = findWaitingTarget(step, command);
  if (waitingTarget) {
    // A steering message that was already sent to the agent can't be canceled any more, because the agent may have read
    // it.
    if (waitingTarget.interrupt_reserved) return;
    step.leaveQueue(waitingTarget.command.command_id);
    step.save({ ...waitingTarget, state: 'canceled', canceled_by: command.author_id });
    return;
  }

  const turnId = step.active?.command.command_id;
  if (turnId !== undefined && turnId === command.target_command_id && !step.stopping) {
    if (step.conditions.hostReachable) {
      step.stopping = true;
      step.showStopProgress();
      step.orders.push({ type: 'stop', turnId });
    } else {
      step.endAbandonedTurn('canceled');
    }
    return;
  }

  if (storedTarget && wasRemovedFromQueue(command.author_id, storedTarget)) {
    // Records that the author has canceled the prompt, so that the author's other computers don't offer to restore it.
    step.save({ ...storedTarget, canceled_by: command.author_id });
  }
}

/** Returns whether another person has removed this author's prompt from the queue. */
const wasRemovedFromQueue = (authorId: string, record: CommandRecord): boolean =>
  record.state === 'canceled' &&
  record.execution_sequence === null &&
  record.command.author_id === authorId &&
  record.canceled_by !== authorId;

function createSnapshot(step: Step, record: CommandRecord, report: TurnReport): ActorSnapshot {
  const { revision, status, error, metadata } = report;
  const units = [...report.units];
  const containsError = units.some((unit) => unit.type === 'error');
  if (error && !containsError) units.push({ type: 'error', data: { ...error } });
  return {
    ...step.createSnapshotHeader(record, revision),
    status,
    units,
    error: error?.message ?? null,
    metadata,
  };
}

/** Updates a turn after a report from its runtime. Ignores repeated and outdated reports. */
function applyReport(step: Step, event: Extract<ActorEvent, { type: 'report' }>): void {
  const { report, finished } = event;
  const runningTurn = step.active?.command.command_id === report.command_id ? step.active : null;
  const turn = runningTurn ?? finished;
  if (!turn) return;
  const lastRevision = turn.snapshot?.message_revision ?? 0;
  if (report.revision <= lastRevision) return;

  for (const id of report.steering_command_ids ?? []) assignToTurn(step, report.command_id, id);
  const snapshot = createSnapshot(step, turn, report);
  if (!runningTurn) {
    // After the turn has ended, accepts only reports with the same status. They may add suggestions to the answer.
    const hasSameStatus = turn.snapshot?.status === report.status;
    if (isFinished(turn.state) && hasSameStatus) step.save({ ...turn, snapshot });
  } else if (report.status === 'streaming') {
    step.active = step.save({ ...runningTurn, snapshot });
    step.showStopProgress();
  } else {
    step.endTurn(FINAL_STATES[report.status], snapshot);
  }
}

/** Marks a steering message as read by the agent of this turn, even if the turn has ended in the meantime. */
function assignToTurn(step: Step, turnId: string, steeringId: string): void {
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

/**
 * Sends a pending stop request or steering message again, because it may have been lost with the connection. The
 * runtime ignores repeated messages.
 */
function repeatLastOrders(step: Step, turnId: string): void {
  if (step.stopping) {
    step.orders.push({ type: 'stop', turnId });
    step.showStopProgress();
  }
  const sentSteering = step.waiting.find((record) => record.interrupt_reserved);
  if (sentSteering) step.steer(sentSteering.command);
}

/**
 * Continues the conversation after the host's runtime has connected again. The keys of `running` are the IDs of the
 * turns that are still running. Each value lists the IDs of the steering messages that the turn's agent has already
 * read.
 */
function resumeWithHost(step: Step, running: ReadonlyMap<string, readonly string[]>): void {
  for (const [turnId, steeringIds] of running) {
    for (const steeringId of steeringIds) assignToTurn(step, turnId, steeringId);
  }
  const turn = step.active;
  if (!turn) return;
  const turnId = turn.command.command_id;
  if (running.has(turnId)) {
    repeatLastOrders(step, turnId);
  } else if (step.stopping) {
    step.endAbandonedTurn('canceled');
  } else if (turn.snapshot) {
    step.endAbandonedTurn('failed');
  } else {
    // The runtime has never reported this turn, so the turn can safely be started again.
    step.orders.push({ type: 'start', record: turn });
  }
}

/** If `authorId` is null, cancels the prompts of all authors. */
function cancelPromptsOfAuthor(step: Step, authorId: string | null): void {
  const isEverythingWithdrawn = authorId === null;
  const isAffected = (record: CommandRecord) =>
    isEverythingWithdrawn || record.command.author_id === authorId;

  for (const record of step.waiting.filter(isAffected)) {
    step.leaveQueue(record.command.command_id);
    step.save({
      ...record,
      state: 'canceled',
      interrupt_reserved: false,
      interrupt_deferred: false,
    });
  }

  const turn = step.active;
  if (!turn || !isAffected(turn)) return;
  const { hostReachable } = step.conditions;
  // The runtime may have received this turn, but lost its connection before it could report that. It may then still
  // start the turn when it reconnects.
  const mayStartLater = !hostReachable && turn.snapshot === null;
  const mustEnd = isEverythingWithdrawn || mayStartLater;
  if (!mustEnd) return;
  if (hostReachable) step.orders.push({ type: 'stop', turnId: turn.command.command_id });
  step.endAbandonedTurn('canceled');
}

/**
 * Computes the next step of a conversation actor: the new state, the records to store, and the instructions to send to
 * the runtime.
 */
export function computeNextConversationStep(
  conversationState: ActorState,
  event: ActorEvent,
  conditions: StepConditions,
): ActorStep {
  const step = new Step(conversationState, conditions);
  switch (event.type) {
    case 'command':
      acceptCommand(step, event);
      break;
    case 'report':
      applyReport(step, event);
      break;
    case 'steered':
      assignToTurn(step, event.commandId, event.steeringCommandId);
      break;
    case 'host-available':
      resumeWithHost(step, event.running);
      break;
    case 'host-away':
      if (!conditions.hostReachable) step.showStopProgress();
      break;
    case 'host-gone':
      if (conditions.hostReachable) break;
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
      cancelPromptsOfAuthor(step, event.authorId);
      break;
    case 'brought-back':
      break;
  }
  return step.finish();
}
