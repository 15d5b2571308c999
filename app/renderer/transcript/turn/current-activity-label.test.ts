import { expect, it } from 'vitest';
import type { TraceGroup } from '../../conversation/rows/timeline-block';
import { currentActivityLabel } from './current-activity-label';
import { timelineBlock, toolCall, traceGroup } from './tool-call-fixture';

const agent = toolCall('', { tool_name: 'explore_code', display_verb: 'Asked Codex' });
const read = toolCall('Read a.ts', { status: 'running' });
const told = traceGroup('g', [toolCall('Read b.ts')], { narration: 'Looking around.' });

it.each<[string, TraceGroup[], string]>([
  ['the running call', [traceGroup('h', [read]), told], 'Read a.ts'],
  ['its own word', [traceGroup('h', [{ ...read, status_text: 'Halfway' }])], 'Halfway'],
  ['the coding agent', [told, traceGroup('h', [agent])], 'Asked Codex'],
  [
    'what was told before',
    [told, traceGroup('h', [{ ...agent, display_verb: '' }])],
    'Looking around.',
  ],
])('tells %s', (_, groups, label) => {
  const blocks = [
    timelineBlock('assistant_trace', { order: 2, groups }),
    timelineBlock('assistant_trace', { order: 1, groups: [{ narration: 'Earlier' }] }),
  ];
  expect(currentActivityLabel(blocks, true)).toBe(label);
  expect(currentActivityLabel(blocks, false)).toBe('');
});
