/*
 * Watches the timeline events of a chat's connection and turns completed merge commands into calls
 * of `onMerge`. Each event passes through `readMergeCall`, whose ID is then checked against those
 * already reported, so a repeated event has no further effect. The listener is attached through
 * the pool, which lets it follow a replaced connection.
 */
import { useEffect } from 'react';
import { isRecord } from '../../../../base/common/is-record';
import { useLatestCallback } from '../../kit/use-latest-callback';
import { conversationTransportPool as pool } from '../../services/realtime/conversation-transport-pool';
import { parseToolCallArguments } from '../../transcript/turn/tool-call-arguments';

/** If the tool call has merged a pull request, returns the call's ID. Otherwise, returns null. */
function readMergeCall(toolCall: unknown): string | null {
  if (!isRecord(toolCall)) return null;
  if (toolCall.tool_name !== 'repository' || toolCall.status !== 'completed') return null;
  // An inner call ID takes precedence; an empty or absent one falls back to the outer ID.
  const id = toolCall.inner_tool_call_id || toolCall.tool_call_id;
  // Arguments that can't be parsed leave both values undefined, so the call is ignored instead of
  // throwing in the listener.
  const { provider, argv } = parseToolCallArguments(String(toolCall.raw_arguments_text)) ?? {};
  const isKnown = provider === 'github' || provider === 'managed';
  // ['pr', 'merge', '7'] matches, whereas ['pr', 'view', '7'] doesn't.
  const isMerge = Array.isArray(argv) && argv[0] === 'pr' && argv[1] === 'merge';
  return typeof id === 'string' && isKnown && isMerge ? id : null;
}

/** Calls `onMerge` each time that an agent of the chat has merged a pull request. */
export function usePullRequestMergeDetection(
  conversationId: string | null,
  isActive: boolean,
  onMerge: () => void,
): void {
  const reportMerge = useLatestCallback(onMerge);
  useEffect(() => {
    if (!conversationId || !isActive) return;
    // Lives outside the `attach` callback, so the IDs survive a new connection. They are forgotten
    // when the chat or `isActive` changes.
    const reportedIds = new Set<string>();
    const listener = ({ toolCall }: { toolCall: unknown }) => {
      // A merge that arrives while the window is hidden is neither reported nor remembered.
      const id = document.hidden ? null : readMergeCall(toolCall);
      if (!id || reportedIds.has(id)) return;
      reportedIds.add(id);
      reportMerge();
    };
    return pool.attach(conversationId, (transport) => {
      transport.on('timelineBlock', listener);
      return () => {
        transport.off('timelineBlock', listener);
      };
    });
  }, [conversationId, isActive, reportMerge]);
}
