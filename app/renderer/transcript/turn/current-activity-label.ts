/*
 * Picks the text that describes a running turn by going through its groups from the latest to the
 * earliest. A visible running call in any group takes precedence over all group texts, which are
 * only used if there is no such call.
 */
import type { TimelineBlock, TraceGroup } from '../../conversation/rows/timeline-block';
import { isCodingAgentToolCall, isRunningToolCall, isVisibleToolCall } from './tool-call-kind';
import { toolCallLiveLabel } from './tool-call-live-label';

/**
 * A group whose calls are all hidden is described by its coding agent's verb, not by its
 * narration.
 */
function getGroupText({ narration, tool_calls: calls = [] }: TraceGroup): string | undefined {
  const hasOnlyAgentCalls = calls.length > 0 && !calls.some(isVisibleToolCall);
  return (hasOnlyAgentCalls ? calls.find(isCodingAgentToolCall)?.display_verb : narration)?.trim();
}

/** Returns a short description of what a running turn is doing, or an empty text if nothing describes it. */
export function currentActivityLabel(blocks: readonly TimelineBlock[], running: boolean): string {
  if (!running) return '';
  // `filter` returns a new array, so sorting leaves `blocks` unchanged.
  const groups = blocks
    .filter(({ kind }) => kind === 'assistant_trace')
    .sort((a, b) => a.order - b.order)
    .flatMap((block) => block.groups ?? [])
    .reverse();
  for (const { tool_calls = [] } of groups) {
    const call = tool_calls.findLast(
      (toolCall) => isVisibleToolCall(toolCall) && isRunningToolCall(toolCall),
    );
    if (call) return toolCallLiveLabel(call);
  }
  return groups.map(getGroupText).find(Boolean) ?? '';
}
