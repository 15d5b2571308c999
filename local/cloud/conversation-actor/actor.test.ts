/*
 * Checks single decisions of the conversation actor with handwritten events, without a database or
 * a runtime. `conversation` carries the state from one event to the next and collects the changed
 * records, as a store would. A test sends commands and reports through it, and then looks at three
 * things: the orders of the step, the queue status, and the records. Because actors aren't shared
 * between tests, revisions and sequence numbers start from 0 in each new conversation.
 */
import { describe, expect, it } from 'vitest';
import type { ConversationCommand, TurnReport } from '../../runtime-link';
import {
  type ActorEvent,
  type ActorState,
  type ActorStep,
  computeNextConversationStep,
  createInitialActorState,
  getCommandQueueStatus,
} from './actor';
import type { CommandRecord } from './records';

/** Creates a conversation actor whose records are kept in memory. */
function conversation(options: { hostReachable?: boolean } = {}) {
  let state: ActorState = createInitialActorState('c1');
  const records = new Map<string, CommandRecord>();
  // Tests change these values between events to move the clock or cut the connection. The change
  // alone does nothing: the actor sees it with the next event.
  const around = { now: 1_000, hostReachable: options.hostReachable ?? true };
  const actor = {
    around,
    // Computed on each access, so a test that needs an earlier revision has to copy it before the
    // next event.
    get control() {
      return getCommandQueueStatus(state);
    },
    record(id: string): CommandRecord {
      const record = records.get(id);
      // Fails at once for an unknown ID, instead of letting a test compare against undefined.
      if (!record) throw new Error(`No record of ${id}`);
      return record;
    },
    on(event: ActorEvent): ActorStep {
      const step = computeNextConversationStep(state, event, around);
      state = step.state;
      // A later record of the same command replaces the earlier one, so `record` returns the
      // newest version.
      for (const record of step.changed) records.set(record.command.command_id, record);
      return step;
    },
    command(id: string, rest: Partial<ConversationCommand> = {}): ActorStep {
      const command: ConversationCommand = {
        command_id: id,
        conversation_id: 'c1',
        kind: 'send',
        author_id: 'u1',
        content: `text of ${id}`,
        created_at: '2026-01-01T00:00:00.000Z',
        metadata: {},
        ...rest,
      };
      return actor.on({
        type: 'command',
        command,
        userMessageId: `user-${id}`,
        assistantMessageId: `assistant-${id}`,
      });
    },
    // `revision` must be higher than that of the turn's last accepted report, or the actor ignores
    // the report. An empty `text` yields a report without units.
    report(
      id: string,
      status: TurnReport['status'],
      revision: number,
      text = '',
      steering: string[] = [],
    ): ActorStep {
      return actor.on({
        type: 'report',
        finished: records.get(id) ?? null,
        report: {
          conversation_id: 'c1',
          command_id: id,
          revision,
          status,
          units: text ? [{ type: 'text', data: { text } }] : [],
          error: null,
          metadata: {},
          steering_command_ids: steering,
        },
      });
    },
    steered: (turn: string, id: string) =>
      actor.on({ type: 'steered', commandId: turn, steeringCommandId: id }),
  };
  return actor;
}

/**
 * Shortens orders to strings such as "steer a i1", where the turn comes first and the message
 * second.
 */
const orders = (step: ActorStep) =>
  step.orders.map((order) =>
    order.type === 'start'
      ? `start ${order.record.command.command_id}`
      : order.type === 'steer'
        ? `steer ${order.turnId} ${order.command.command_id}`
        : `stop ${order.turnId}`,
  );

describe('conversation actor', () => {
  it('runs one prompt at a time, in the order in which they arrived', () => {
    const actor = conversation();
    // The prompt starts in the step that accepts it, because each step ends by starting the next
    // command if no turn is running.
    expect(orders(actor.command('a'))).toEqual(['start a']);
    expect(orders(actor.command('b'))).toEqual([]);
    expect(orders(actor.command('c'))).toEqual([]);
    expect(actor.control).toMatchObject({
      revision: 3,
      phase: 'running',
      active_command_id: 'a',
      pending_command_ids: ['b', 'c'],
    });
    actor.report('a', 'streaming', 1, 'half');
    // The turn started at 1,000 and ends at 4,000, which gives the 3,000 ms expected below.
    actor.around.now = 4_000;
    expect(orders(actor.report('a', 'completed', 2, 'whole'))).toEqual(['start b']);
    // The snapshot carries the revision of the step that created it. Three commands and two
    // reports make that revision 5, which is also the revision of the queue status.
    expect(actor.record('a')).toMatchObject({
      state: 'processed',
      execution_sequence: 1,
      turn_elapsed_ms: 3_000,
      snapshot: { status: 'completed', actor_cursor: { revision: actor.control.revision } },
    });
    // The execution sequence is assigned at the start of a turn, not on arrival.
    expect(actor.record('b')).toMatchObject({ state: 'processing', execution_sequence: 2 });
  });

  it('ignores a different result for a turn that has already ended', () => {
    const actor = conversation();
    actor.command('a');
    actor.report('a', 'completed', 2, 'answer');
    const { revision } = actor.control;
    // This report repeats revision 2 and is dropped as outdated. The next one is newer, but its
    // status differs from the stored "completed".
    actor.report('a', 'completed', 2, 'other');
    actor.report('a', 'failed', 3, 'other');
    expect(actor.control.revision).toBe(revision);
    expect(actor.record('a').snapshot?.units).toEqual([{ type: 'text', data: { text: 'answer' } }]);
    // Revision 3 is still accepted, because the refused report with the same number was never
    // stored. The status matches, so the answer may be extended.
    actor.report('a', 'completed', 3, 'answer with suggestions');
    expect(actor.record('a')).toMatchObject({ state: 'processed' });
    expect(actor.control.revision).toBe(revision + 1);
  });

  it('sends one steering message at a time to the running turn', () => {
    const actor = conversation();
    actor.command('a');
    // An ordinary prompt. It arrives before both steering messages but has to wait behind them.
    actor.command('later');
    const interrupt = { kind: 'interrupt', expected_active_command_id: 'a' } as const;
    expect(orders(actor.command('i1', interrupt))).toEqual(['steer a i1']);
    // Nothing is sent, because "i1" is still on its way to the agent and holds the reservation.
    expect(orders(actor.command('i2', interrupt))).toEqual([]);
    expect(actor.control).toMatchObject({
      reserved_interrupt_command_id: 'i1',
      pending_command_ids: ['i1', 'i2', 'later'],
    });
    expect(actor.record('i1')).toMatchObject({
      interrupt_reserved: true,
      interrupt_deferred: true,
    });
    expect(orders(actor.steered('a', 'i1'))).toEqual(['steer a i2']);
    // A steering message takes the next execution sequence when it is read, although it never gets
    // a turn of its own.
    expect(actor.record('i1')).toMatchObject({
      state: 'processed',
      delivered_to_command_id: 'a',
      execution_sequence: 2,
      interrupt_reserved: false,
    });
    // The turn ends before its agent has read "i2", so the message becomes the next turn, ahead of
    // "later".
    expect(orders(actor.report('a', 'completed', 1))).toEqual(['start i2']);
    expect(actor.record('i2')).toMatchObject({
      delivered_to_command_id: null,
      state: 'processing',
    });
  });

  it('converts a waiting prompt to a steering message only if the turn that the user saw is still running', () => {
    const actor = conversation();
    actor.command('a');
    actor.command('b');
    const promote = { kind: 'promote_interrupt', target_command_id: 'b' } as const;
    // The commands get the sequence numbers 1 to 4 in order of arrival. This refused request is
    // number 3, and its outcome is noted on "b" all the same.
    const refused = actor.command('p1', { ...promote, expected_active_command_id: 'gone' });
    expect(refused.accepted?.promotion_applied).toBe(false);
    expect(actor.record('b')).toMatchObject({
      interrupt_reserved: false,
      latest_promotion_outcome: { applied: false, actor_sequence: 3 },
    });
    const applied = actor.command('p2', { ...promote, expected_active_command_id: 'a' });
    expect(applied.accepted?.promotion_applied).toBe(true);
    // Promotion and sending happen in one step, because no other steering message is on its way.
    expect(orders(applied)).toEqual(['steer a b']);
    expect(actor.record('b')).toMatchObject({
      interrupt_reserved: true,
      latest_promotion_outcome: { applied: true, actor_sequence: 4 },
    });
  });

  it('cancels a waiting prompt immediately, and a running one through its runtime', () => {
    const actor = conversation();
    actor.command('a');
    actor.command('b');
    actor.command('c');
    actor.command('x1', { kind: 'cancel', target_command_id: 'b' });
    // Without an execution sequence, the record shows that the prompt never ran.
    expect(actor.record('b')).toMatchObject({ state: 'canceled', execution_sequence: null });
    const stop = actor.command('x2', { kind: 'cancel', target_command_id: 'a' });
    expect(orders(stop)).toEqual(['stop a']);
    // The turn remains active until its runtime reports the end, so "c" can't start yet.
    expect(actor.control).toMatchObject({ phase: 'stopping', pending_command_ids: ['c'] });
    // The turn is already stopping, so a second request gives no further order.
    expect(orders(actor.command('x3', { kind: 'cancel', target_command_id: 'a' }))).toEqual([]);
    expect(orders(actor.report('a', 'canceled', 1))).toEqual(['start c']);
    const { revision } = actor.control;
    // "a" has ended and "c" is running, so the request changes neither the queue nor a prompt. The
    // revision therefore stays the same.
    actor.command('x4', { kind: 'cancel', target_command_id: 'a' });
    expect(actor.control.revision).toBe(revision);
  });

  it('marks the answer as “stopping” until the turn has stopped', () => {
    const actor = conversation();
    const progress = () => actor.record('a').snapshot?.metadata;
    actor.command('a');
    // The progress is shown in the answer's metadata, so there has to be an answer before the turn
    // is canceled.
    actor.report('a', 'streaming', 1, 'half');
    actor.command('x', { kind: 'cancel', target_command_id: 'a' });
    expect(progress()).toEqual({ stop_phase: 'stopping' });
    // Must come before the event, because the actor ignores "host-away" while the host counts as
    // reachable.
    actor.around.hostReachable = false;
    actor.on({ type: 'host-away' });
    expect(progress()).toEqual({
      stop_phase: 'cleanup_pending',
      stop_recovery_message: expect.stringContaining('lost its connection'),
    });
    actor.around.hostReachable = true;
    actor.on({ type: 'host-available', running: new Map([['a', []]]) });
    // The new report brings empty metadata and replaces the snapshot, so the actor has to add the
    // progress again.
    actor.report('a', 'streaming', 2, 'half of it');
    expect(progress()).toEqual({ stop_phase: 'stopping' });
    actor.on({ type: 'stop-overdue', commandId: 'a' });
    // Ending the turn removes the progress from the metadata. Otherwise, the finished answer would
    // still be shown as stopping.
    expect(actor.record('a').snapshot).toMatchObject({ status: 'canceled', metadata: {} });
    expect(progress()).toEqual({});
  });

  it('ends a turn whose runtime does not stop in time', () => {
    const actor = conversation();
    actor.command('a');
    // Has no effect, because nobody has asked to stop the turn.
    actor.on({ type: 'stop-overdue', commandId: 'a' });
    expect(actor.control.phase).toBe('running');
    actor.command('x', { kind: 'cancel', target_command_id: 'a' });
    actor.on({ type: 'stop-overdue', commandId: 'a' });
    expect(actor.record('a').state).toBe('canceled');
    expect(actor.control.phase).toBe('idle');
  });

  it('keeps prompts waiting until the host is connected', () => {
    const actor = conversation({ hostReachable: false });
    expect(orders(actor.command('a'))).toEqual([]);
    expect(actor.control).toMatchObject({ phase: 'blocked', pending_command_ids: ['a'] });
    actor.around.hostReachable = true;
    // The event itself starts the prompt. Making the host reachable wouldn't be enough, since no
    // step would be computed.
    expect(orders(actor.on({ type: 'host-available', running: new Map() }))).toEqual(['start a']);
  });

  describe('after the runtime has lost its connection', () => {
    // `alive` says whether the returning runtime still lists the turn, and `reported` whether the
    // actor has received a report about it. A turn with neither can be started again, because
    // nothing shows that it ever began.
    const cases = [
      {
        behavior: 'continues a turn that is still running',
        alive: true,
        reported: true,
        state: 'processing',
        orders: [],
      },
      {
        behavior: 'starts a turn that had not started yet',
        alive: false,
        reported: false,
        state: 'processing',
        orders: ['start a'],
      },
      {
        behavior: 'marks a turn that ended with its runtime as failed, and starts the next one',
        alive: false,
        reported: true,
        state: 'failed',
        orders: ['start b'],
      },
    ];
    it.each(cases)('$behavior', ({ alive, reported, state, orders: expected }) => {
      const actor = conversation();
      actor.command('a');
      actor.command('b');
      if (reported) actor.report('a', 'streaming', 1, 'half');
      const running = new Map(alive ? [['a', []]] : []);
      expect(orders(actor.on({ type: 'host-available', running }))).toEqual(expected);
      expect(actor.record('a').state).toBe(state);
      if (state === 'failed') {
        // The text received so far is kept, and the error is added after it.
        expect(actor.record('a').snapshot?.units).toEqual([
          { type: 'text', data: { text: 'half' } },
          { type: 'error', data: expect.objectContaining({ code: 'actor_owner_lost' }) },
        ]);
      }
    });

    it('doesn’t resend a message that the user sent during a turn if the agent has already read the message', () => {
      const actor = conversation();
      actor.command('a');
      actor.command('i', { kind: 'interrupt', expected_active_command_id: 'a' });
      // The final report lists "i" as read, so the message leaves the queue before the turn ends.
      // Without that, it would start as a turn of its own.
      const last = actor.report('a', 'completed', 1, 'answer', ['i']);
      expect(orders(last)).toEqual([]);
      expect(actor.record('i')).toMatchObject({ delivered_to_command_id: 'a' });
    });

    it('sends messages to the runtime again if they may have been lost', () => {
      const actor = conversation();
      actor.command('a');
      actor.command('i', { kind: 'interrupt', expected_active_command_id: 'a' });
      actor.command('x', { kind: 'cancel', target_command_id: 'a' });
      const step = actor.on({ type: 'host-available', running: new Map([['a', []]]) });
      // The stop request comes first. It doesn't withdraw the steering message, which was already
      // sent and may have been read.
      expect(orders(step)).toEqual(['stop a', 'steer a i']);
    });

    it('ends the turn if the runtime does not return in time, and keeps the waiting prompts', () => {
      const actor = conversation();
      actor.command('a');
      // Matters for the result: without any report, "host-gone" would leave the turn active, to be
      // started again later.
      actor.report('a', 'streaming', 1, 'half');
      actor.command('b');
      actor.around.hostReachable = false;
      actor.on({ type: 'host-gone' });
      expect(actor.record('a').state).toBe('failed');
      expect(actor.control).toMatchObject({ phase: 'blocked', pending_command_ids: ['b'] });
    });
  });

  it('cancels the waiting prompts of a user who loses access, but not the running turn', () => {
    const actor = conversation();
    actor.command('running', { author_id: 'u2' });
    // Names no expected turn, so it isn't sent to the running one. It therefore holds no
    // reservation and can be canceled like an ordinary prompt.
    actor.command('read', { kind: 'interrupt', author_id: 'u2' });
    actor.command('his', { author_id: 'u2' });
    actor.command('own');
    expect(orders(actor.on({ type: 'withdrawn', authorId: 'u2' }))).toEqual([]);
    expect(actor.control).toMatchObject({
      active_command_id: 'running',
      pending_command_ids: ['own'],
      reserved_interrupt_command_id: null,
    });
    // A null author affects everybody, including the running turn. The actor ends that turn
    // immediately and doesn't wait for the runtime's report.
    expect(orders(actor.on({ type: 'withdrawn', authorId: null }))).toEqual(['stop running']);
    expect(actor.control).toMatchObject({ phase: 'idle', pending_command_ids: [] });
    for (const id of ['running', 'his', 'own']) expect(actor.record(id).state).toBe('canceled');

    // This turn was ordered but never reported when the connection breaks. The actor has to end it
    // now, because it would otherwise order the start again on reconnecting.
    actor.command('untold', { author_id: 'u2' });
    actor.around.hostReachable = false;
    actor.on({ type: 'withdrawn', authorId: 'u2' });
    actor.around.hostReachable = true;
    expect(orders(actor.on({ type: 'host-available', running: new Map() }))).toEqual([]);
  });
});
