/*
 * Checks which blocks a turn's timeline shows after a sequence of events, such as written text,
 * tool calls, pauses and steering messages. The tests feed these events to a timeline by hand, in
 * the order in which a turn would produce them, and then read the result from units(). Steps
 * matter throughout: endStep() closes one, and restartStep() discards only what came after the
 * last closed one.
 */
import { expect, it } from 'vitest';
import { createDisplayedToolCall } from './tool-calls';
import { TurnTimeline } from './turn-timeline';

interface ShownBlock {
  /**
   * Text blocks have their content in data, whereas a trace has groups, one for each step shown.
   * Both are optional, because one type covers all the blocks that are described.
   */
  kind: string;
  status: string;
  data?: { content: string };
  groups?: { narration: string; tool_calls: unknown[] }[];
}

/** Returns a short description of each block, in the order in which the user sees them. */
function describeBlocks(timeline: TurnTimeline): string[] {
  return timeline.units().map(({ data }) => {
    const { kind, status, data: content, groups } = data as unknown as ShownBlock;
    // The number in parentheses is the count of tool calls, so "Nearly done. (0)" is a step with
    // narration but without calls.
    const steps = groups?.map(({ narration, tool_calls }) => `${narration} (${tool_calls.length})`);
    return `${kind} ${status}: ${content?.content ?? steps?.join(' | ')}`;
  });
}

it('text that the model writes before a tool call is displayed with the tool call, and not as part of the answer', () => {
  const timeline = new TurnTimeline('m1');
  timeline.addProgressText('Looking at the tests. ');
  timeline.write('I read them.');
  timeline.beginCalls().tool_calls.push(createDisplayedToolCall('a', 'read_file'));
  // Text written after the call but in the same step also joins the narration. In the next step
  // there is no call, so only its progress text goes to the trace, and the written text becomes
  // the answer.
  timeline.write(' And more.');
  timeline.endStep();
  timeline.addProgressText('Nearly done.');
  timeline.write('All is well.');
  timeline.finish('completed');
  expect(describeBlocks(timeline)).toEqual([
    'assistant_trace completed: Looking at the tests.\n\nI read them. And more. (1) | Nearly done. (0)',
    'markdown completed: All is well.',
  ]);
});

it('when a failed model request is repeated, only the output of the failed attempt is removed from the timeline', () => {
  const timeline = new TurnTimeline('m1');
  timeline.write('First.');
  timeline.beginCalls().tool_calls.push(createDisplayedToolCall('a', 'read_file'));
  timeline.endStep();
  const before = describeBlocks(timeline);
  timeline.write('Second');
  timeline.beginCalls().tool_calls.push(createDisplayedToolCall('b', 'read_file'));
  timeline.pause('The connection broke off.');
  // The pause takes up a block of its own beside the trace, and the failed output stays visible
  // until the step is restarted.
  expect(describeBlocks(timeline)).toHaveLength(2);
  timeline.pause(null);
  timeline.restartStep();
  expect(describeBlocks(timeline)).toEqual(before);
  timeline.write('Half an ans');
  timeline.restartStep();
  timeline.write('Answer.');
  // This pause is never lifted, yet the finished timeline has no block for it.
  timeline.pause('The connection broke off.');
  timeline.finish('canceled');
  expect(describeBlocks(timeline)).toEqual([
    'assistant_trace canceled: First. (1)',
    'markdown canceled: Answer.',
  ]);
});

it('if a turn is canceled, its running tool call is marked as stopped', () => {
  const timeline = new TurnTimeline('m1');
  // The test keeps this object and checks it after the end, so finish() has to change the call
  // itself and not a copy.
  const call = { ...createDisplayedToolCall('a', 'project_shell'), status_text: 'Running' };
  timeline.beginCalls().tool_calls.push(call);
  timeline.finish('canceled');
  expect(call).toMatchObject({ status: 'canceled', summary: 'stopped' });
  expect(call).not.toHaveProperty('status_text');
});

// The expected list must match in length, so it also proves that the second plan replaced the
// first, under the same block ID, and that the suggestion stays hidden while the turn runs.
it('a turn shows only its latest plan, and suggests next steps only after the turn was completed', () => {
  const timeline = new TurnTimeline('m1');
  const call = (id: string) =>
    timeline.beginCalls().tool_calls.push(createDisplayedToolCall(id, 'tool'));
  call('a');
  timeline.plan([{ content: 'Look', status: 'in_progress' }], 'Tidy up');
  timeline.suggest([{ label: 'Test', prompt: 'Test it' }]);
  timeline.endStep();
  const [before] = timeline.units();
  call('b');
  timeline.plan([{ content: 'Look', status: 'completed' }], 'Tidy up');
  const units = timeline.units();
  expect(units).toMatchObject([
    {
      data: {
        block_id: before?.data.block_id,
        kind: 'todo_list',
        data: {
          items: [{ id: '1', content: 'Look', status: 'completed' }],
          intent_summary: 'Tidy up',
        },
      },
    },
    { data: { kind: 'assistant_trace', groups: [{}, {}] } },
  ]);
  expect(units[0]?.data.revision).toBeGreaterThan(Number(before?.data.revision));
  timeline.finish('completed');
  expect(timeline.units().at(-1)).toEqual({
    type: 'next_actions',
    data: { actions: [{ id: 'next-1', label: 'Test', prompt: 'Test it' }] },
  });
  // Finishing again as failed removes the suggestion, which leaves the plan and the trace.
  timeline.finish('failed');
  expect(timeline.units()).toHaveLength(2);
});

it('an answer stays visible if the user continues the turn with another message', () => {
  const timeline = new TurnTimeline('m1');
  timeline.write('A long story.');
  // The steering message closes the text before it as an answer of its own. Without this, the text
  // would be lost or mixed with the second answer.
  timeline.steer('Now a short one.');
  timeline.endStep();
  timeline.write('A short story.');
  timeline.finish('completed');
  const said = timeline.units().map(({ data }) => [data.kind, data.scope, data.status]);
  expect(said).toEqual([
    ['markdown', 'final', 'steered'],
    ['user_steer', 'intermediate', 'completed'],
    ['markdown', 'final', 'completed'],
  ]);
});
