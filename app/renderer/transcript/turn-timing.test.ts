/*
 * Sends one turn through the recorders with fixed times and reads the logged JSON back from a
 * mocked `console.info`. The calls for an unknown ID, the second click and the second end state
 * must add no line.
 */
import { expect, it, vi } from 'vitest';
import {
  recordTurnCommandState,
  recordTurnFirstRender,
  recordTurnObservedStart,
  recordTurnSendClick,
} from './turn-timing';

it('logs each step of a turn once, with the time that it took', () => {
  const info = vi.spyOn(console, 'info').mockImplementation(() => {});
  recordTurnObservedStart('unknown', 1);
  recordTurnSendClick('a', 100);
  recordTurnSendClick('a', 150);
  recordTurnCommandState('a', 'processing', 300.4);
  recordTurnFirstRender('a', 250);
  recordTurnCommandState('a', 'processed', 900);
  recordTurnCommandState('a', 'failed', 950);
  const told = info.mock.calls.map(([line]) => JSON.parse(line.replace('[chat-turn-timing] ', '')));
  expect(told.map(({ event }) => event)).toEqual([
    'send_click',
    'observed_agent_start',
    'first_rendered_content_approx',
    'observed_completion',
  ]);
  // The render at 250 comes before the start at 300.4, so the duration between them is null. The
  // first duration is 300.4 - 100, rounded to 200.
  expect(told[3]).toEqual({
    event: 'observed_completion',
    command_id: 'a',
    client_monotonic_ms: 900,
    click_to_observed_start_ms: 200,
    observed_start_to_first_rendered_approx_ms: null,
    first_rendered_approx_to_observed_completion_ms: 650,
  });
  info.mockRestore();
});
