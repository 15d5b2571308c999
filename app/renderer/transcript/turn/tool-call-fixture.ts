import type { TimelineBlock, ToolCall, TraceGroup } from '../../conversation/rows/timeline-block';

/** Creates a completed tool call whose verb and target come from a text such as "Read src/a.ts". */
export function toolCall(words: string, changes: Partial<ToolCall> = {}): ToolCall {
  const [verb, ...target] = words.split(' ');
  return {
    tool_call_id: words,
    tool_name: 'tool',
    status: 'completed',
    display_verb: verb,
    display_target: target.join(' '),
    ...changes,
  };
}

export const createTraceGroup = (
  group_id: string,
  tool_calls: ToolCall[],
  changes: Partial<TraceGroup> = {},
): TraceGroup => ({ group_id, tool_calls, ...changes });

export const createTimelineBlock = (
  kind: string,
  changes: Partial<TimelineBlock> = {},
): TimelineBlock => ({
  block_id: kind,
  kind: kind as TimelineBlock['kind'],
  order: 1,
  scope: 'intermediate',
  status: 'completed',
  ...changes,
});
