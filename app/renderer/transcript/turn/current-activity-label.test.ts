import { expect, it } from 'vitest';
import type { TraceGroup } from '../../conversation/rows/timeline-block';
import { currentActivityLabel } from './current-activity-label';
import { timelineBlock, toolCall, traceGroup } from './tool-call-fixture';

const agent = toolCall('', { tool_name: 'explore_code', display_verb: 'Asked Codex' });
const read = toolCall('Read a.ts', { status: 'running' });
const narrated = traceGroup('g', [toolCall('Read b.ts')], { narration: 'Looking around.' });

it.each<[string, TraceGroup[], string]>([
  ['the running call', [traceGroup('h', [read]), narrated], 'Read a.ts'],
  [
    'the status text of the running call',
    [traceGroup('h', [{ ...read, status_text: 'Halfway' }])],
    'Halfway',
  ],
  ['the name of the coding agent', [narrated, traceGroup('h', [agent])], 'Asked Codex'],
  [
    'the previous narration if the last group has no text',
    [narrated, traceGroup('h', [{ ...agent, display_verb: '' }])],
    'Looking around.',
  ],
])('describes the activity of a running turn by %s', (_, groups, label) => {
  const blocks = [
    timelineBlock('assistant_trace', { order: 2, groups }),
    timelineBlock('assistant_trace', { order: 1, groups: [{ narration: 'Earlier' }] }),
  ];
  expect(currentActivityLabel(blocks, true)).toBe(label);
  expect(currentActivityLabel(blocks, false)).toBe('');
});
