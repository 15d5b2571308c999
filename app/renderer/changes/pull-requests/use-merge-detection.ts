import { useEffect } from 'react';
import { isRecord } from '../../../../base/common/is-record';
import { useLatest } from '../../kit/use-latest';
import { conversationTransportPool as pool } from '../../services/realtime/conversation-transport-pool';

/** The id of a call by which an agent has merged a pull request; null for everything else. */
function readMergeCall(toolCall: unknown): string | null {
  if (!isRecord(toolCall)) return null;
  if (toolCall.tool_name !== 'repository' || toolCall.status !== 'completed') return null;
  const id = toolCall.inner_tool_call_id || toolCall.tool_call_id;
  try {
    const call: unknown = JSON.parse(String(toolCall.raw_arguments_text || '{}'));
    if (!isRecord(call) || !Array.isArray(call.argv)) return null;
    const isKnown = call.provider === 'github' || call.provider === 'managed';
    const isMerge = call.argv[0] === 'pr' && call.argv[1] === 'merge';
    return typeof id === 'string' && isKnown && isMerge ? id : null;
  } catch {
    return null;
  }
}

/** Tells each time when an agent of the chat has merged a pull request. */
export function usePullRequestMergeDetection(
  conversationId: string | null,
  isActive: boolean,
  onMerge: () => void,
): void {
  const latest = useLatest(onMerge);
  useEffect(() => {
    if (!conversationId || !isActive) return;
    const seen = new Set<string>();
    const transport = pool.get(conversationId);
    pool.retain(conversationId, transport);
    const listener = ({ toolCall }: { toolCall: unknown }) => {
      const id = document.hidden ? null : readMergeCall(toolCall);
      if (!id || seen.has(id)) return;
      seen.add(id);
      latest()();
    };
    transport.on('timelineBlock', listener);
    return () => {
      transport.off('timelineBlock', listener);
      pool.release(conversationId, transport);
    };
  }, [conversationId, isActive, latest]);
}
