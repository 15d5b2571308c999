/*
 * Checks how toolCallTarget words a row, case by case: which text serves as the label, and which
 * form of the verb fits the call's status. Each case states just the inputs that matter to it and
 * the label fields they decide. The test supplies a completed call named "tool" for the rest.
 */
import { expect, it } from 'vitest';
import { toolCallTarget } from './tool-call-label';

type Given = Parameters<typeof toolCallTarget>[0];
/**
 * Only the failed call with the target "…" uses these arguments, since a target without letters or
 * digits counts as missing.
 */
const search = JSON.stringify({ query: 'fsync', path: 'src' });

it.each<[string, Partial<Given>, object]>([
  ['its own description', { actionDescription: ' Looks ' }, { verb: '', targetLabel: 'Looks' }],
  [
    'only the file name of an absolute path',
    { verb: 'Read', target: '/home/me/a.ts' },
    { verb: 'Read', targetLabel: 'a.ts', target: '/home/me/a.ts' },
  ],
  ['a whole relative path', { verb: 'Read', target: 'b/a' }, { targetLabel: 'b/a' }],
  [
    'the past tense after it is completed',
    { verb: 'Search for', target: 'x' },
    { verb: 'Searched for' },
  ],
  ['the past tense of an irregular verb', { verb: 'Write', target: 'x' }, { verb: 'Wrote' }],
  ['a word that is not a verb unchanged', { verb: 'Codex', target: 'x' }, { verb: 'Codex' }],
  [
    'the present tense while it is running',
    { verb: 'Search', status: 'running' },
    { verb: 'Search' },
  ],
  [
    'the progressive form while it is editing',
    { verb: 'Write', status: 'running' },
    { verb: 'Writing' },
  ],
  ['the present tense if it was canceled', { verb: 'Edit', status: 'canceled' }, { verb: 'Edit' }],
  [
    'the present tense if a nested call failed',
    { verb: 'Run', hasNestedFailure: true },
    { verb: 'Run' },
  ],
  [
    'its arguments if it failed and has no target',
    { verb: 'Search', target: '…', status: 'failed', rawArgumentsText: search },
    { targetLabel: "'fsync' in src", disclosureName: "Search 'fsync' in src" },
  ],
  [
    'the name of the tool if nothing else is known',
    { name: 'look_up' },
    { targetLabel: 'look up' },
  ],
])('labels a call with %s', (_, call, label) => {
  // The case is spread last so that it can override the default name and status. toMatchObject
  // ignores label fields that a case leaves out.
  expect(toolCallTarget({ name: 'tool', status: 'completed', ...call })).toMatchObject(label);
});
