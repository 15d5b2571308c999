/*
 * Checks how often a subscriber hears about a growing answer, and that combining updates loses
 * nothing. `watch` runs commands and reports through the real `computeNextConversationStep` and
 * hands each step to a notifier, whose fake `publish` folds the frames into `held`, the
 * subscriber's view of the conversation. The tests advance fake time between reports, because the
 * notifier's pauses are timers, and then compare `held` with what was reported.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { TurnReport } from '../../runtime-link';
import {
  type ActorEvent,
  type ActorState,
  computeNextConversationStep,
  createInitialActorState,
} from './actor';
import { createConversationNotifier } from './conversation-notifier';
import type { ActorProjection } from './records';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Simulates a conversation and a subscriber that receives its changes. */
function watch() {
  const frames: ActorProjection[] = [];
  const held = { revision: 0, prompts: 0, states: new Map<string, string>(), answer: '' };
  const watchers = createConversationNotifier(
    {
      publish(_channel, { projection }) {
        // The cast holds because the audience is empty, so no sidebar messages arrive here. The
        // size limit counts only snapshots, so even a prompt of a million characters comes in a
        // full projection.
        const frame = projection as ActorProjection;
        frames.push(frame);
        // A combined frame starts at the revision before its earliest change. If it started later
        // than `held.revision`, the subscriber would have missed a change.
        expect(frame.prev_revision).toBeLessThanOrEqual(held.revision);
        held.revision = frame.control.revision;
        for (const { command, state, snapshot } of frame.commands) {
          held.states.set(command.command_id, state);
          if (command.command_id === 'a') held.prompts += 1;
          const text = snapshot?.units[0]?.data.text;
          if (text) held.answer = String(text);
        }
      },
    },
    { audience: () => [] },
  );
  let state: ActorState = createInitialActorState('c1');
  function on(event: ActorEvent): void {
    const before = state;
    const step = computeNextConversationStep(before, event, { now: 0, hostReachable: true });
    state = step.state;
    const changed = new Map(step.changed.map((record) => [record.command.command_id, record]));
    watchers.tell({ before, state, changed });
  }
  return {
    held,
    send(id: string, content: string) {
      const who = { conversation_id: 'c1', author_id: 'u1', created_at: '', metadata: {} };
      const command = { ...who, command_id: id, kind: 'send' as const, content };
      on({ type: 'command', command, userMessageId: 'm1', assistantMessageId: 'm2' });
    },
    report(revision: number, status: TurnReport['status']) {
      const units = [{ type: 'markdown', data: { text: `answer ${revision}` } }];
      const turn = { conversation_id: 'c1', command_id: 'a', error: null, metadata: {} };
      on({ type: 'report', finished: null, report: { ...turn, revision, status, units } });
    },
  };
}

it('updates of an answer are sent less often if the prompt is very long, because each update repeats the prompt', () => {
  const { held, send, report } = watch();
  // The pause after a frame is a little over 4,000 ms here (1,000,000 / 250), and the 40 reports
  // span 6,000 ms, so only one pause ends during the loop.
  send('a', 'x'.repeat(1_000_000));
  for (let revision = 1; revision <= 40; revision += 1) {
    report(revision, 'streaming');
    vi.advanceTimersByTime(150);
  }
  expect(held.prompts).toBeLessThan(5);
  expect(held.answer).not.toBe('');
  // A new prompt is more than progress of the running turn, so it goes out at once, merged with
  // the withheld reports. Revision 42 is one step for `a`, 40 for the reports and one for `b`.
  send('b', 'next');
  expect(held).toMatchObject({ revision: 42, answer: 'answer 40' });
  report(41, 'streaming');
  // Report 41 is withheld again, but the completion changes the active command, so both arrive
  // without advancing the timers.
  report(42, 'completed');
  expect(held).toMatchObject({ revision: 44, answer: 'answer 42' });
  expect([...held.states]).toEqual([
    ['a', 'processed'],
    ['b', 'processing'],
  ]);
});

it('subscribers receive each update of an answer separately if the updates are at least 150 ms apart', () => {
  const { held, send, report } = watch();
  send('a', 'Rename the setting.');
  for (let revision = 1; revision <= 5; revision += 1) {
    vi.advanceTimersByTime(150);
    report(revision, 'streaming');
    expect(held.answer).toBe(`answer ${revision}`);
  }
});

it('updates of an answer that follow each other within milliseconds are combined', () => {
  const { held, send, report } = watch();
  send('a', 'Rename the setting.');
  for (let revision = 1; revision <= 200; revision += 1) {
    report(revision, 'streaming');
    vi.advanceTimersByTime(5);
  }
  // The reports span 200 × 5 = 1,000 ms, which is about 20 pauses of 50 ms plus the first frame.
  expect(held.prompts).toBeLessThan(25);
  // The last reports may still be withheld, and only the end of the pause sends them.
  vi.advanceTimersByTime(50);
  expect(held.answer).toBe('answer 200');
});
