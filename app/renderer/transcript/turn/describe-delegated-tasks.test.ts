/*
 * Checks the sentence about started subagents: its names and reasons, the shortening of long
 * tasks, and the cases without a sentence.
 */
import { expect, it } from 'vitest';
import { delegatedTaskActivity } from './describe-delegated-tasks';
import { toolCall } from './tool-call-fixture';

/**
 * The mixed case shows that the tool name is compared without regard to case. Without `args`, the
 * call has no arguments and gets the default texts.
 */
const delegate = (args?: object) =>
  toolCall('Delegate', {
    tool_name: 'Delegate_Task',
    raw_arguments_text: args && JSON.stringify(args),
  });
const labelOf = (...calls: Parameters<typeof delegatedTaskActivity>[0]) =>
  delegatedTaskActivity(calls)?.label;

it('lists started subagents and their tasks', () => {
  const [first, second] = [delegate({ role: 'researcher', title: 'find it' }), delegate()];
  expect(labelOf(first, second)).toBe(
    'Started Researcher and Background agent — for Find it and Delegated task',
  );
  // The third call has no role, so "Tester" is its name, and its reason is the first line of the
  // task that isn't blank.
  expect(labelOf(first, second, delegate({ title: 'Tester', task: '\n try it \nall' }))).toBe(
    'Started Researcher, Background agent, and Tester — for Find it, Delegated task, and Try it',
  );
});

it('shortens the long task of a subagent at the end of a word', () => {
  // These 76 characters plus "carefully" exceed the limit of 80, so the cut drops the last word
  // and the comma before it.
  const words = 'Look at each and every one of the files that were touched in the last week, ';
  expect(labelOf(delegate({ task: `${words}carefully` }))).toBe(
    `Started Background agent — for ${words.slice(0, -2)}…`,
  );
  expect(labelOf(delegate({ task: 'x'.repeat(200) }))).toContain(`for X${'x'.repeat(79)}…`);
  // This text has 79 characters, but its last space is near the start. The cut must come at the
  // comma instead of that space.
  const unspaced = `看 README ${'文'.repeat(70)}`;
  expect(labelOf(delegate({ task: `${unspaced}，件件件` }))).toContain(`for ${unspaced}…`);
});

it('delegatedTaskActivity returns no label for tool calls without a subagent or with invalid arguments', () => {
  expect(labelOf()).toBeUndefined();
  expect(labelOf(delegate(), toolCall('Read a'))).toBeUndefined();
  const unreadable = { tool_name: 'delegate_task', raw_arguments_text: '{"task' };
  expect(labelOf(toolCall('Delegate', unreadable))).toBeUndefined();
});
