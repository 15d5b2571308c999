/*
 * Checks which command the Stop button ends. Each case applies its events with `stateAfter` and
 * passes both the state and the transcript rows built from it, because the choice can depend on
 * which answers are streaming.
 */
import { expect, it } from 'vitest';
import { command, projection, record, snapshot, stateAfter } from '../actor/actor-records-fixture';
import { buildTranscriptRows } from '../rows/build-transcript-rows';
import { resolveStoppableCommandId } from './stoppable-command';

const streaming = (id: string, sequence: number, state: 'processing' | 'pending') =>
  record(id, {
    actor_sequence: sequence,
    execution_sequence: sequence,
    state,
    snapshot: snapshot(id, 1, { execution_sequence: sequence }),
  });
const unsent = (id: string) => ({ type: 'local_submitted', command: command(id) }) as const;
/**
 * `b` is later but only pending, so the second case shows that processing outranks order. The last
 * case has the same two turns outside a running or stopping phase, where neither of them counts.
 */
const turns = [streaming('a', 1, 'processing'), streaming('b', 2, 'pending')];

it.each([
  [
    'the active command',
    [projection(1, turns, { control: { phase: 'running', active_command_id: 'b' } })],
    'b',
  ],
  [
    'the command that is being processed, if several answers are streaming',
    [projection(1, turns, { control: { phase: 'stopping' } })],
    'a',
  ],
  ['the first prompt that is still being sent', [projection(1, []), unsent('x'), unsent('y')], 'x'],
  ['no command if nothing is running', [projection(1, turns)], null],
] as const)('the Stop button ends %s', (_, events, expected) => {
  const state = stateAfter([...events]);
  expect(resolveStoppableCommandId(state, buildTranscriptRows(state))).toBe(expected);
});
