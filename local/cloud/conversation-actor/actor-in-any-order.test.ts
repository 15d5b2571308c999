/*
 * Plays random sequences of commands, deliveries, disconnects and crashes against the actor and
 * its store, and checks that the prompts all end up finished. `take` passes an event to the actor,
 * saves the step, and puts the resulting orders into the queue to a simulated runtime. The
 * runtime's reports travel back through a second queue, so either side can lag behind or lose
 * messages. `run` makes the random choices, lets the world settle, and then compares how often the
 * agent has read a prompt with the prompt's final state.
 */
import { expect, it } from 'vitest';
import type { ConversationCommand, TurnReport } from '../../runtime-link';
import { openDatabase } from '../tables/open-database';
import {
  type ActorEvent,
  type ActorState,
  computeNextConversationStep,
  createInitialActorState,
  getCommandQueueStatus,
  isCancelOrInterruptCommand,
} from './actor';
import { createConversationActorStore, parseStoredCommand } from './actor-store';
import { checkpoint, TRANSCRIPT_END } from './projections';
import { type ActorProjection, type CommandRecord, isFinished } from './records';

const ROUNDS = 40;
/**
 * About one choice in three becomes a command, so a run sends roughly 40 of them. Three in five of
 * those, about 24, are prompts.
 */
const CHOICES = 120;
/**
 * Counted in events: the checkpoint is compared after events 8, 16, 24 and so on, and once more
 * when `records` is called.
 */
const COMPARE_EVERY = 8;

/**
 * Returns a generator of pseudorandom numbers. The same seed yields the same numbers, so that a failure can be
 * reproduced.
 */
function numbersFrom(seed: number) {
  let value = seed;
  return (below: number) => {
    value = (value + 0x6d2b79f5) | 0;
    let mixed = Math.imul(value ^ (value >>> 15), 1 | value);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // `>>> 0` makes the value unsigned, because a negative remainder couldn't serve as an index.
    // `below` must be at least 1, since a remainder by 0 is NaN.
    return ((mixed ^ (mixed >>> 14)) >>> 0) % below;
  };
}

interface AgentTurn {
  last: TurnReport;
  /** Steering messages that the agent hasn't read yet. */
  unread: string[];
  /**
   * An ended turn stays known until the service has confirmed its last report, so that a lost
   * final report can be sent again.
   */
  ended: boolean;
}

/** Simulates an actor with its store, a subscriber that receives all changes, and a runtime whose connection breaks. */
function createWorld(mayLoseRuntime: boolean) {
  const store = createConversationActorStore(openDatabase(':memory:'));
  let state: ActorState = createInitialActorState('c1');
  let connected = false;
  let clock = 0;
  // Messages in transit, oldest first. Each is a function that runs on delivery, so it sees the
  // state at that moment, not the state at the time of sending.
  let toRuntime: (() => void)[] = [];
  let toService: (() => void)[] = [];
  let turns = new Map<string, AgentTurn>();
  // Kept apart from `turns`, so that the counts survive a simulated crash.
  const reads = new Map<string, number>();
  /** The records that a subscriber knows after receiving all changes. */
  const seen = new Map<string, CommandRecord>();

  const read = (id: string) => reads.set(id, (reads.get(id) ?? 0) + 1);
  const projection = () =>
    JSON.parse(checkpoint(store, state, 1_000, TRANSCRIPT_END)) as ActorProjection;

  function compareWatcher() {
    // Both sides are keyed by command ID, so the order of the records doesn't matter here.
    const stored = projection().commands.map((record) => [record.command.command_id, record]);
    expect(Object.fromEntries(stored)).toEqual(Object.fromEntries(seen));
  }

  function take(event: ActorEvent) {
    clock += 1;
    const before = getCommandQueueStatus(state);
    const step = computeNextConversationStep(state, event, {
      now: clock,
      hostReachable: connected,
    });
    state = step.state;
    const after = getCommandQueueStatus(state);
    store.save(step, new Date(clock).toISOString());
    // The tables alone must be enough to continue the conversation, so the loaded state has to
    // equal the one in memory, including the order of the queue.
    expect(store.load('c1')).toEqual(state);

    const shown = step.changed.filter((record) => !isCancelOrInterruptCommand(record.command));
    if (shown.length > 0) expect(after.revision).toBeGreaterThan(before.revision);
    // Subscribers can only notice a change if it increases the revision.
    if (after.revision <= before.revision) expect(after).toEqual(before);
    for (const record of shown) seen.set(record.command.command_id, record);
    if (clock % COMPARE_EVERY === 0) compareWatcher();

    for (const order of step.orders) {
      if (!connected) continue;
      if (order.type === 'start') toRuntime.push(() => start(order.record.command.command_id));
      else if (order.type === 'steer') {
        toRuntime.push(() => steer(order.turnId, order.command.command_id));
      } else toRuntime.push(() => stop(order.turnId));
    }
  }

  function report(id: string, change: Partial<TurnReport>) {
    const turn = turns.get(id);
    if (!turn) return;
    // Creates a new object, because queued messages still hold the earlier report. The revision
    // grows even while disconnected, so the report sent after reconnecting counts as newer.
    turn.last = { ...turn.last, ...change, revision: turn.last.revision + 1 };
    send(turn.last);
  }

  function send(last: TurnReport) {
    if (!connected) return;
    toService.push(() => {
      // Decided on delivery, because the turn may have ended while the report was in transit. The
      // actor then needs the stored record as `finished`.
      const running = state.active?.command.command_id === last.command_id;
      const ended = running ? null : store.command('c1', last.command_id);
      take({ type: 'report', report: last, finished: ended && parseStoredCommand(ended) });
      toRuntime.push(() => {
        const turn = turns.get(last.command_id);
        // Confirms the report to the runtime. If revision 4 is confirmed but the turn ended with
        // revision 5, the turn is kept, because its final report may still get lost.
        if (turn?.ended && last.revision >= turn.last.revision) turns.delete(last.command_id);
      });
    });
  }

  function start(id: string) {
    const known = turns.get(id);
    // Repeats the last report instead of running the turn a second time, which would count another
    // read.
    if (known) return send(known.last);
    expect([...turns.values()].filter((turn) => !turn.ended)).toEqual([]);
    const last: TurnReport = {
      conversation_id: 'c1',
      command_id: id,
      revision: 0,
      status: 'streaming',
      units: [],
      error: null,
      metadata: {},
      steering_command_ids: [],
    };
    turns.set(id, { last, unread: [], ended: false });
    read(id);
    // Raises the revision from 0 to 1 before sending. The actor would ignore revision 0, because
    // it treats a turn without a snapshot as being at 0 already.
    report(id, {});
  }

  function steer(turnId: string, id: string) {
    const turn = turns.get(turnId);
    // A message for an ended turn is dropped here. It is still in the actor's queue and runs as a
    // turn of its own later.
    if (!turn || turn.ended || turn.unread.includes(id)) return;
    if (!turn.last.steering_command_ids?.includes(id)) turn.unread.push(id);
  }

  function end(id: string, status: TurnReport['status']) {
    const turn = turns.get(id);
    if (!turn || turn.ended) return;
    turn.ended = true;
    report(id, { status });
  }

  const stop = (id: string) => end(id, 'canceled');

  /** Simulates a step of the agent: it reads new steering messages, or completes its turn. */
  function work(done: boolean) {
    for (const [id, turn] of turns) {
      if (turn.ended) continue;
      const steering = turn.unread.splice(0);
      for (const other of steering) {
        read(other);
        // This notice may get lost. The next report also lists the message in
        // `steering_command_ids`, so the actor still learns that it was read.
        if (connected) {
          toService.push(() => take({ type: 'steered', commandId: id, steeringCommandId: other }));
        }
      }
      const steering_command_ids = [...(turn.last.steering_command_ids ?? []), ...steering];
      turn.last = { ...turn.last, steering_command_ids };
      // A turn that has just read a steering message goes on for at least one more step, even if
      // `done` is true.
      if (done && steering.length === 0) end(id, 'completed');
      else report(id, {});
    }
  }

  function connect() {
    if (connected) return;
    connected = true;
    // Includes ended turns with an unconfirmed final report. Without them, the actor would mark
    // such a turn as failed or start it again.
    const running = new Map(
      [...turns].map(([id, { last }]) => [id, last.steering_command_ids ?? []]),
    );
    toRuntime.push(() => {
      for (const turn of turns.values()) send(turn.last);
    });
    // Stops turns that the actor has given up. This is queued before `take` adds new orders, so
    // the old turn stops before the next one starts, as the check in `start` demands.
    for (const id of running.keys()) {
      if (state.active?.command.command_id !== id) toRuntime.push(() => stop(id));
    }
    if (state.active || state.waiting.length > 0) {
      take({ type: 'host-available', running });
    }
  }

  function disconnect() {
    connected = false;
    toRuntime = [];
    toService = [];
  }

  const deliver = (way: 'in' | 'out') => (way === 'in' ? toService : toRuntime).shift()?.();

  // Entries are picked with equal probability, so a repeated entry is more likely: connecting has
  // two chances in twelve, disconnecting one.
  return {
    choices: [
      () => deliver('in'),
      () => deliver('in'),
      () => deliver('out'),
      () => deliver('out'),
      () => work(false),
      () => work(true),
      connect,
      connect,
      disconnect,
      () => {
        const id = state.active?.command.command_id;
        if (id && state.stopping && !mayLoseRuntime) return;
        if (id && state.stopping) take({ type: 'stop-overdue', commandId: id });
      },
      () => {
        if (!mayLoseRuntime) return;
        disconnect();
        turns = new Map();
      },
      () => {
        // Waits until the turns are gone as well, so that no simulated agent goes on working on a
        // turn that the actor ends here.
        if (mayLoseRuntime && !connected && turns.size === 0) take({ type: 'host-gone' });
      },
    ],
    command(command: ConversationCommand) {
      const id = command.command_id;
      take({ type: 'command', command, userMessageId: `u-${id}`, assistantMessageId: `a-${id}` });
    },
    active: () => state.active?.command.command_id,
    waiting: () => state.waiting.map((record) => record.command.command_id),
    /** Connects the runtime, and lets it finish all turns. */
    settle() {
      connect();
      // The limit turns a stuck conversation into a failed check in `run` instead of an endless
      // loop.
      for (let n = 0; n < 10_000 && (state.active || state.waiting.length > 0); n += 1) {
        deliver('out');
        deliver('in');
        if (toRuntime.length + toService.length === 0) work(true);
      }
    },
    records() {
      compareWatcher();
      return projection().commands;
    },
    reads: (id: string) => reads.get(id) ?? 0,
  };
}

function run(seed: number, mayLoseRuntime: boolean) {
  const pick = numbersFrom(seed);
  const world = createWorld(mayLoseRuntime);
  const sent: string[] = [];
  for (let n = 0; n < CHOICES; n += 1) {
    if (pick(3) > 0) {
      world.choices[pick(world.choices.length)]?.();
      continue;
    }
    const kind = (['send', 'send', 'interrupt', 'cancel', 'promote_interrupt'] as const)[pick(5)];
    // The first entry is undefined if no turn is running, but the list is never empty, so `pick`
    // gets at least 1.
    const targets = [world.active(), ...world.waiting()];
    const id = `${kind}-${n}`;
    if (kind === 'send' || kind === 'interrupt') sent.push(id);
    // About a quarter of the commands expect a turn that doesn't exist, which makes the actor
    // refuse a promotion.
    world.command({
      command_id: id,
      conversation_id: 'c1',
      kind: kind ?? 'send',
      author_id: 'ann',
      content: id,
      created_at: '',
      metadata: {},
      expected_active_command_id: pick(4) > 0 ? world.active() : 'long-gone',
      ...(kind === 'send' || kind === 'interrupt'
        ? {}
        : { target_command_id: targets[pick(targets.length)] }),
    });
  }
  world.settle();
  const records = world.records();
  expect(records.map((record) => record.command.command_id).toSorted()).toEqual(sent.toSorted());
  for (const { command, state, execution_sequence } of records) {
    const id = command.command_id;
    expect(isFinished(state), `${id} is ${state}`).toBe(true);
    // A prompt canceled while waiting must never reach the agent. Without crashes, a finished
    // prompt is read exactly once, and one canceled after its start at most once, because the stop
    // may overtake the reading. After a crash, a prompt may have been read twice, so the count
    // isn't checked.
    if (execution_sequence === null) expect(world.reads(id), `${id}, never run`).toBe(0);
    else if (mayLoseRuntime) continue;
    else if (state === 'canceled') expect(world.reads(id), `${id}, canceled`).toBeLessThan(2);
    else expect(world.reads(id), `${id}, ${state}`).toBe(1);
  }
}

it.each([
  ['the runtime loses its connection', false],
  ['the runtime also crashes', true],
])(
  'the conversation actor runs each command exactly once, whatever the order of events (%s)',
  (_, mayLoseRuntime) => {
    for (let round = 1; round <= ROUNDS; round += 1) {
      try {
        run(round, mayLoseRuntime);
      } catch (error) {
        // Names the seed, so that calling `run` with it and the same mode replays the failure.
        throw new Error(`Seed ${round}: ${(error as Error).message}`, { cause: error });
      }
    }
  },
);
