/*
 * Describes the label a reader should see for a call: its own sentence if it has one, otherwise a
 * verb and a target. The verb tells whether the work is done, so a running or canceled edit must
 * not read as finished. Each case overrides a few fields of a completed call.
 */
import { expect, it } from 'vitest';
import { toolCallTarget } from './tool-call-target';

type Given = Parameters<typeof toolCallTarget>[0];
/**
 * The failed call has just "…" as its target, so its label has to be built from these two fields.
 */
const search = JSON.stringify({ query: 'fsync', path: 'src' });

it.each<[string, Partial<Given>, object]>([
  ['a sentence of its own', { actionDescription: ' Looks ' }, { verb: '', targetLabel: 'Looks' }],
  [
    'the name of a file, whose path is told when asked',
    { verb: 'Read', target: '/home/me/a.ts' },
    { verb: 'Read', targetLabel: 'a.ts', target: '/home/me/a.ts' },
  ],
  ['the whole path within the project', { verb: 'Read', target: 'b/a' }, { targetLabel: 'b/a' }],
  ['what is done in the past', { verb: 'Search for', target: 'x' }, { verb: 'Searched for' }],
  ['irregular verbs', { verb: 'Write', target: 'x' }, { verb: 'Wrote' }],
  ['words that are no verb as they are', { verb: 'Codex', target: 'x' }, { verb: 'Codex' }],
  ['what runs in the present', { verb: 'Search', status: 'running' }, { verb: 'Search' }],
  ['an edit as not done yet', { verb: 'Write', status: 'running' }, { verb: 'Writing' }],
  ['a refused edit as not made', { verb: 'Edit', status: 'canceled' }, { verb: 'Edit' }],
  ['what failed inside too', { verb: 'Run', hasNestedFailure: true }, { verb: 'Run' }],
  [
    'what a failed call was given when it says nothing',
    { verb: 'Search', target: '…', status: 'failed', rawArgumentsText: search },
    { targetLabel: "'fsync' in src", disclosureName: "Search 'fsync' in src" },
  ],
  ['at least the name of the tool', { name: 'look_up' }, { targetLabel: 'look up' }],
])('shows %s', (_, call, label) => {
  // Only the listed fields are compared, so a case about the verb says nothing of the target.
  expect(toolCallTarget({ name: 'tool', status: 'completed', ...call })).toMatchObject(label);
});
