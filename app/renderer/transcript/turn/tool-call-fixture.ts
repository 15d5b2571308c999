import type { TimelineBlock, ToolCall, TraceGroup } from '../../conversation/rows/timeline-block';

/** "Read src/a.ts" as the call that says so of itself. */
export function toolCall(words: string, facts: Partial<ToolCall> = {}): ToolCall {
  const [verb, ...target] = words.split(' ');
  return {
    tool_call_id: words,
    tool_name: 'tool',
    status: 'completed',
    display_verb: verb,
    display_target: target.join(' '),
    ...facts,
  };
}

export const traceGroup = (
  group_id: string,
  tool_calls: ToolCall[],
  facts: Partial<TraceGroup> = {},
): TraceGroup => ({ group_id, tool_calls, ...facts });

export const timelineBlock = (kind: string, facts: Partial<TimelineBlock> = {}): TimelineBlock => ({
  block_id: kind,
  kind: kind as TimelineBlock['kind'],
  order: 1,
  scope: 'intermediate',
  status: 'completed',
  ...facts,
});
