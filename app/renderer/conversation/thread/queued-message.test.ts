/*
 * Checks the status and label of queued prompts, from waiting for a later turn to a blocked or
 * archived chat. Each test builds a projection, applies it and any local events with `stateAfter`,
 * and passes the result through `listQueuedCommands` and `listQueuedMessageViews`, so the
 * selection of queued commands is tested along with their labels.
 */
import { expect, it } from 'vitest';
import { command, projection, record, stateAfter } from '../actor/actor-records-fixture';
import { listQueuedCommands } from '../actor/command-queue';
import { listQueuedMessageViews } from './queued-message';

const RUNNING = { phase: 'running', active_command_id: 'now' } as const;
const waiting = (id: string, sequence: number, facts = {}) =>
  record(id, { actor_sequence: sequence, ...facts });
const INTERRUPT = { command: { kind: 'interrupt', expected_active_command_id: 'now' } } as const;

function shown(...events: Parameters<typeof stateAfter>[0]) {
  const state = stateAfter(events);
  return listQueuedMessageViews(listQueuedCommands(state), state).map((view) => [
    view.inputId,
    view.status,
    view.queueLabel,
  ]);
}

/**
 * `facts` is spread last, so a test can replace the running phase or add a reserved interrupt
 * without repeating the rest of the control record.
 */
const queueOf = (facts: object, ...records: ReturnType<typeof waiting>[]) =>
  projection(1, records, {
    control: {
      ...RUNNING,
      pending_command_ids: records.map((held) => held.command.command_id),
      ...facts,
    },
  });

it('labels each queued prompt with the turn that it waits for', () => {
  const three = queueOf({}, waiting('a', 1), waiting('b', 2), waiting('c', 3));
  expect(shown(three)).toEqual([
    ['a', 'queued', 'Queued for the next turn'],
    ['b', 'queued', 'Queued for the following turns'],
    ['c', 'queued', 'Queued for the following turns'],
  ]);
  // Steering `a` takes it out of the count. The positions become 0, 1 and 2, so `b` moves up to
  // the next turn and `c` still waits for a later one.
  expect(shown(three, { type: 'queued_steer_requested', commandId: 'a' })).toEqual([
    ['a', 'steering', 'Queued for the next turn'],
    ['b', 'queued', 'Queued for the next turn'],
    ['c', 'queued', 'Queued for the following turns'],
  ]);
});

it.each([
  ['lane recovery', { phase: 'blocked' }, waiting('a', 1), 'queued', 'Waiting for lane recovery'],
  [
    'the next step',
    {},
    waiting('a', 1, { ...INTERRUPT, interrupt_deferred: true }),
    'steering',
    'Waiting for the next step',
  ],
  [
    'the reserved message',
    { reserved_interrupt_command_id: 'first' },
    waiting('a', 1, INTERRUPT),
    'queued',
    'Queued behind the reserved message',
  ],
])('labels a prompt that waits for %s', (_, control, held, status, label) => {
  expect(shown(queueOf(control, held))).toEqual([['a', status, label]]);
});

it('labels a prompt that waits because its chat is archived', () => {
  const state = stateAfter([queueOf({ phase: 'blocked' }, waiting('a', 1))]);
  // The phase is blocked as in the lane recovery case. Only the third argument, `isArchived`,
  // changes the label.
  const [view] = listQueuedMessageViews(listQueuedCommands(state), state, true);
  expect(view?.queueLabel).toBe('Paused while the chat is archived');
});

it('labels prompts that are still being added to the queue', () => {
  // The reserved interrupt affects `b` alone, because `a` isn't an interrupt and keeps the general
  // text.
  const interrupt = command('b', INTERRUPT.command);
  expect(
    shown(
      queueOf({ reserved_interrupt_command_id: 'first' }),
      { type: 'local_submitted', command: command('a') },
      { type: 'local_submitted', command: interrupt },
    ),
  ).toEqual([
    ['a', 'submitting', 'Adding to queue…'],
    ['b', 'submitting', 'Adding behind the reserved interrupt…'],
  ]);
});
