import { type ConversationCommand, RUNTIME_LINK_PATH } from '../../runtime-link';
import { type CloudContext, CloudError } from '../area';
import {
  type ActorEvent,
  type ActorState,
  type ActorStep,
  type RuntimeOrder,
  stepActor,
} from './actor';
import { createActorStore, toRecord } from './actor-store';
import type {
  ConversationActivity,
  ConversationActors,
  ConversationDirectory,
  ConversationHost,
} from './contract';
import { pastTurns } from './past-turns';
import type { CommandRecord } from './records';
import { actorRoutes } from './routes';
import { createRuntimeSessions, type LinkedRuntime } from './runtime-sessions';
import { createWatchers } from './watchers';

const MEMORY_TURNS = 100;
/** While commands come in quick succession, they are gathered for this long and stored together. */
const GATHER_MS = 2;

export interface ActorTiming {
  /** How long a turn waits for its runtime to come back before it counts as lost. */
  hostAwayMs: number;
  /** How long a runtime may take to end a turn that it was told to stop. */
  stopMs: number;
}

/** What a job does with an actor: a step, or an answer that needs none. */
type Decision = { event: ActorEvent } | { known: CommandRecord };

/** What a batch of steps has made of one conversation. */
interface Outcome {
  /** Null for a conversation that was deleted. */
  host: ConversationHost | null;
  /** The host's, while it is connected. */
  runtime: LinkedRuntime | null;
  hostReachable: boolean;
  before: ActorState;
  state: ActorState;
  changed: Map<string, CommandRecord>;
  orders: RuntimeOrder[];
}

interface Job {
  conversationId: string;
  decide(conversation: Outcome): Decision;
  resolve(result: { step: ActorStep } | { known: CommandRecord }): void;
  reject(error: unknown): void;
}

export function createConversationActors(
  context: CloudContext,
  directory: ConversationDirectory,
  timing: ActorTiming = { hostAwayMs: 60_000, stopMs: 15_000 },
): ConversationActors {
  const { database } = context;
  const store = createActorStore(database);
  const watchers = createWatchers(context, directory);
  const states = new Map<string, ActorState>();
  const atWork = new Set(store.atWork());
  /** For conversations at work: the runtime that knows where they stand. */
  const serving = new Map<string, LinkedRuntime>();
  const hostTimers = new Map<string, NodeJS.Timeout>();
  const stopTimers = new Set<NodeJS.Timeout>();
  let jobs: Job[] = [];
  let closed = false;
  let lastStored = 0;

  const runtimes = createRuntimeSessions(context, {
    // What came until now must not start anything there before its forgotten turns are stopped.
    registering: storeJobs,
    registered(runtime) {
      for (const { conversation_id, command_id } of runtime.openTurns) {
        const active = stateOf(conversation_id).active?.command.command_id;
        if (active === command_id && runtimeOf(conversation_id) === runtime) continue;
        runtime.send({ type: 'turn.stop', conversation_id, command_id, reason: 'canceled' });
      }
      followHosts();
    },
    message(runtime, message) {
      const conversationId =
        message.type === 'turn.report' ? message.report.conversation_id : message.conversation_id;
      const serves = runtimeOf(conversationId) === runtime;
      if (message.type === 'turn.report') {
        const { command_id, revision } = message.report;
        const stored = () =>
          runtime.send({
            type: 'turn.stored',
            conversation_id: conversationId,
            command_id,
            revision,
          });
        // The conversation moved on without this runtime: it may forget the turn.
        if (!serves) return stored();
        submitFor(runtime, conversationId, ({ state }) => {
          const running = state.active?.command.command_id === command_id;
          const ended = running ? null : store.command(conversationId, command_id);
          const finished = ended && toRecord(ended);
          return { event: { type: 'report', report: message.report, finished } };
        }).then((done) => done && stored());
      } else if (!serves) {
        return;
      } else if (message.type === 'turn.steered') {
        const { command_id: commandId, steering_command_id: steeringCommandId } = message;
        const event: ActorEvent = { type: 'steered', commandId, steeringCommandId };
        void submitFor(runtime, conversationId, () => ({ event }));
      } else {
        const event = { ...message.event, conversation_id: conversationId };
        if (message.event.type === 'context.usage') {
          const { estimate, compacted } = message.event;
          store.noteContextUsage(conversationId, { estimate, compacted });
        }
        context.publish(`chat:conversation:${conversationId}`, event);
      }
    },
    lost: () => followHosts(),
  });

  for (const conversationId of atWork) waitForHost(conversationId);

  function logFailure(error: unknown): void {
    console.error('[cloud] A conversation could not be stored:', error);
  }

  function stateOf(conversationId: string): ActorState {
    let state = states.get(conversationId);
    if (!state) {
      state = store.load(conversationId);
      states.set(conversationId, state);
    }
    return state;
  }

  function runtimeOf(conversationId: string): LinkedRuntime | null {
    const host = directory.host(conversationId);
    return host && runtimeOfHost(conversationId, host);
  }

  function runtimeOfHost(conversationId: string, host: ConversationHost): LinkedRuntime | null {
    if (host.originRuntimeId) return runtimes.find(host.userId, host.originRuntimeId);
    // No desktop has taken the chat for good: it stays where it works, or goes to the only one.
    const connected = runtimes.of(host.userId);
    const current = connected.find((runtime) => runtime === serving.get(conversationId));
    return current ?? (connected.length === 1 ? (connected[0] ?? null) : null);
  }

  /**
   * Brings the conversations at work to the runtimes that host them now; a turn that runs elsewhere ends
   * there. No other step comes between, which could start again what the runtime has done already.
   */
  function followHosts(): void {
    storeJobs();
    for (const conversationId of atWork) {
      const previous = serving.get(conversationId);
      const runtime = runtimeOf(conversationId);
      if (runtime === (previous ?? null)) continue;
      const active = stateOf(conversationId).active?.command.command_id;
      const connected = previous && runtimes.find(previous.userId, previous.originRuntimeId);
      if (active && previous && connected === previous) {
        previous.send({
          type: 'turn.stop',
          conversation_id: conversationId,
          command_id: active,
          reason: 'interrupted',
        });
      }
      if (!runtime) {
        serving.delete(conversationId);
        waitForHost(conversationId);
        perform(conversationId, { type: 'host-away' });
        continue;
      }
      serving.set(conversationId, runtime);
      stopWaitingForHost(conversationId);
      const alive = runtime.openTurns.filter((turn) => turn.conversation_id === conversationId);
      const event: ActorEvent = {
        type: 'host-available',
        running: new Map(alive.map((turn) => [turn.command_id, turn.steering_command_ids ?? []])),
      };
      void submitFor(runtime, conversationId, () => ({ event }));
    }
    storeJobs();
  }

  function waitForHost(conversationId: string): void {
    stopWaitingForHost(conversationId);
    const timer = setTimeout(() => {
      hostTimers.delete(conversationId);
      perform(conversationId, { type: 'host-gone' });
    }, timing.hostAwayMs);
    hostTimers.set(conversationId, timer);
  }

  function stopWaitingForHost(conversationId: string): void {
    clearTimeout(hostTimers.get(conversationId));
    hostTimers.delete(conversationId);
  }

  function submit(
    conversationId: string,
    decide: Job['decide'],
  ): Promise<{ step: ActorStep } | { known: CommandRecord }> {
    return new Promise((resolve, reject) => {
      if (closed) {
        reject(new CloudError(503, 'service_stopping', 'The service is shutting down.', true));
        return;
      }
      if (jobs.length === 0) {
        const busy = performance.now() - lastStored < GATHER_MS;
        if (busy) setTimeout(storeJobs, GATHER_MS);
        else setImmediate(storeJobs);
      }
      jobs.push({ conversationId, decide, resolve, reject });
    });
  }

  /** A step that comes from a runtime, which must tell it again when it cannot be stored. */
  async function submitFor(
    runtime: LinkedRuntime,
    conversationId: string,
    decide: Job['decide'],
  ): Promise<boolean> {
    try {
      await submit(conversationId, decide);
      return true;
    } catch (error) {
      logFailure(error);
      runtime.startOver();
      return false;
    }
  }

  /** A step that nobody waits for. */
  function perform(conversationId: string, event: ActorEvent): void {
    submit(conversationId, () => ({ event })).catch(logFailure);
  }

  function untouched(conversationId: string): Outcome {
    const state = stateOf(conversationId);
    const host = directory.host(conversationId);
    const runtime = host ? runtimeOfHost(conversationId, host) : null;
    const informed = !atWork.has(conversationId) || serving.get(conversationId) === runtime;
    const hostReachable = runtime !== null && informed;
    return { host, runtime, hostReachable, before: state, state, changed: new Map(), orders: [] };
  }

  function storeJobs(): void {
    const batch = jobs;
    jobs = [];
    if (batch.length === 0) return;
    const outcomes = new Map<string, Outcome>();
    const answers: (() => void)[] = [];
    try {
      database.exec('BEGIN IMMEDIATE');
      for (const job of batch) {
        const outcome = outcomes.get(job.conversationId) ?? untouched(job.conversationId);
        const now = context.now();
        let step: ActorStep;
        try {
          const decision = job.decide(outcome);
          if ('known' in decision) {
            answers.push(() => job.resolve(decision));
            continue;
          }
          const { hostReachable } = outcome;
          step = stepActor(outcome.state, decision.event, { now, hostReachable });
        } catch (error) {
          answers.push(() => job.reject(error));
          continue;
        }
        if (step.changed.length > 0 || step.state.revision !== outcome.state.revision) {
          store.save(step, new Date(now).toISOString());
        }
        outcome.state = step.state;
        for (const record of step.changed) outcome.changed.set(record.command.command_id, record);
        outcome.orders.push(...step.orders);
        outcomes.set(job.conversationId, outcome);
        answers.push(() => job.resolve({ step }));
      }
      database.exec('COMMIT');
    } catch (error) {
      if (database.inTransaction) database.exec('ROLLBACK');
      for (const job of batch) job.reject(error);
      return;
    } finally {
      lastStored = performance.now();
    }
    for (const [conversationId, { state, runtime }] of outcomes) {
      states.set(conversationId, state);
      if (state.active || state.waiting.length > 0) {
        if (runtime && !atWork.has(conversationId)) serving.set(conversationId, runtime);
        atWork.add(conversationId);
      } else {
        atWork.delete(conversationId);
        serving.delete(conversationId);
      }
    }
    for (const outcome of outcomes.values()) announce(outcome);
    for (const answer of answers) answer();
  }

  /** Tells the watchers and the runtime what is stored. Who cannot be told keeps it from nobody else. */
  function announce(outcome: Outcome): void {
    try {
      watchers.tell(outcome);
    } catch (error) {
      console.error('[cloud] The watchers of a conversation could not be told:', error);
    }
    const { runtime, state, orders } = outcome;
    // When it comes back, it is told again what it has missed.
    if (!runtime) return;
    try {
      for (const order of orders) carryOut(runtime, state.conversationId, order);
    } catch (error) {
      console.error('[cloud] A runtime could not be told what to do:', error);
      runtime.startOver();
    }
  }

  function carryOut(runtime: LinkedRuntime, conversationId: string, order: RuntimeOrder): void {
    if (order.type === 'start') {
      const { record } = order;
      const execution = record.execution_sequence ?? 0;
      runtime.send({
        type: 'turn.start',
        command: record.command,
        user_message_id: record.user_message_id,
        assistant_message_id: record.assistant_message_id,
        execution_sequence: execution,
        history: pastTurns(store.exchangesBefore(conversationId, execution, MEMORY_TURNS)),
      });
    } else if (order.type === 'steer') {
      runtime.send({
        type: 'turn.steer',
        conversation_id: conversationId,
        command_id: order.turnId,
        command: order.command,
      });
    } else {
      runtime.send({
        type: 'turn.stop',
        conversation_id: conversationId,
        command_id: order.turnId,
        reason: 'canceled',
      });
      const timer = setTimeout(() => {
        stopTimers.delete(timer);
        perform(conversationId, { type: 'stop-overdue', commandId: order.turnId });
      }, timing.stopMs);
      stopTimers.add(timer);
    }
  }

  /** Stores a command once, however often it is sent, and answers its record. */
  async function accept(
    command: ConversationCommand,
  ): Promise<{ duplicate: boolean; record: CommandRecord }> {
    const { conversation_id: conversationId, command_id: commandId } = command;
    const result = await submit(conversationId, ({ host }) => {
      // It may have been deleted since the request was let in.
      if (!host) {
        throw new CloudError(404, 'conversation_not_found', 'Conversation not found.');
      }
      const stored = store.command(conversationId, commandId);
      if (!stored) {
        return {
          event: {
            type: 'command',
            command,
            userMessageId: `msg_${crypto.randomUUID()}`,
            assistantMessageId: `msg_${crypto.randomUUID()}`,
          },
        };
      }
      const known = toRecord(stored);
      if (known.command.kind !== command.kind || known.command.content !== command.content) {
        throw new CloudError(
          409,
          'actor_command_conflict',
          'Another message was already sent with this id.',
        );
      }
      return { known };
    });
    if ('known' in result) return { duplicate: true, record: result.known };
    if (!result.step.accepted) throw new Error('The actor did not accept the command.');
    return { duplicate: false, record: result.step.accepted };
  }

  /** Moves the conversation to the desktop of a checkout. */
  function recoverHost(userId: string, conversationId: string, checkoutBindingId: string): boolean {
    if (!directory.moveHost(userId, conversationId, checkoutBindingId)) return false;
    followHosts();
    return true;
  }

  function withdraw(conversationIds: string[], authorId: string | null): void {
    // What was sent until now is withdrawn as well.
    storeJobs();
    const failures: unknown[] = [];
    for (const conversationId of conversationIds.filter((id) => atWork.has(id))) {
      jobs.push({
        conversationId,
        decide: () => ({ event: { type: 'withdrawn', authorId } }),
        resolve() {},
        reject: (error) => failures.push(error),
      });
    }
    storeJobs();
    if (failures.length > 0) throw failures[0];
  }

  function activity(conversationId: string): ConversationActivity {
    const state = stateOf(conversationId);
    const noted = store.activity(conversationId);
    return {
      running: state.active !== null,
      actorRevision: state.revision,
      lastPromptPreview: noted.last_prompt,
      lastMessageAt: noted.last_message_at,
    };
  }

  return {
    area: {
      name: 'conversation-actor',
      routes: (app) =>
        actorRoutes(app, { context, store, directory, stateOf, accept, recoverHost, activity }),
      websockets: { [RUNTIME_LINK_PATH]: runtimes.takeWebsocket },
      async close() {
        storeJobs();
        closed = true;
        runtimes.close();
        watchers.close();
        for (const timer of [...hostTimers.values(), ...stopTimers]) clearTimeout(timer);
      },
    },
    activity,
    forget(conversationId) {
      const turnId = stateOf(conversationId).active?.command.command_id;
      const runtime = runtimeOf(conversationId);
      store.forget(conversationId);
      return () => {
        if (turnId) {
          runtime?.send({
            type: 'turn.stop',
            conversation_id: conversationId,
            command_id: turnId,
            reason: 'canceled',
          });
        }
        runtime?.send({ type: 'conversation.deleted', conversation_id: conversationId });
        states.delete(conversationId);
        atWork.delete(conversationId);
        serving.delete(conversationId);
        stopWaitingForHost(conversationId);
        watchers.forget(conversationId);
      };
    },
    runtimeOf,
    withdraw,
    followHosts,
    disconnectSession: runtimes.disconnectSession,
    runtimeSession: runtimes.find,
  };
}
