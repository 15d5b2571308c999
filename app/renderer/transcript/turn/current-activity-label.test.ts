/*
 * Checks which text wins: a running call, then the text of the latest group that has one. A turn
 * that isn't running must give an empty text in every case.
 */
import { expect, it } from 'vitest';
import type { TraceGroup } from '../../conversation/rows/timeline-block';
import { currentActivityLabel } from './current-activity-label';
import { createTimelineBlock, createTraceGroup, toolCall } from './tool-call-fixture';

const agent = toolCall('', { tool_name: 'explore_code', display_verb: 'Asked Codex' });
const read = toolCall('Read a.ts', { status: 'running' });
/**
 * Its call isn't running, so in the first row the search goes past this later group to the running
 * call in the group before it.
 */
const narrated = createTraceGroup('g', [toolCall('Read b.ts')], { narration: 'Looking around.' });

it.each<[string, TraceGroup[], string]>([
  ['the running call', [createTraceGroup('h', [read]), narrated], 'Read a.ts'],
  [
    'the status text of the running call',
    [createTraceGroup('h', [{ ...read, status_text: 'Halfway' }])],
    'Halfway',
  ],
  ['the name of the coding agent', [narrated, createTraceGroup('h', [agent])], 'Asked Codex'],
  [
    'the previous narration if the last group has no text',
    [narrated, createTraceGroup('h', [{ ...agent, display_verb: '' }])],
    'Looking around.',
  ],
])('describes the activity of a running turn by %s', (_, groups, label) => {
  // The blocks are passed in reverse order. Without sorting, "Earlier" would count as the latest
  // text.
  const blocks = [
    createTimelineBlock('assistant_trace', { order: 2, groups }),
    createTimelineBlock('assistant_trace', { order: 1, groups: [{ narration: 'Earlier' }] }),
  ];
  expect(currentActivityLabel(blocks, true)).toBe(label);
  expect(currentActivityLabel(blocks, false)).toBe('');
});
