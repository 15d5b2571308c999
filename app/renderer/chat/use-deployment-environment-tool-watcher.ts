import { useEffect, useRef } from 'react';
import { listToolCalls } from '../conversation/rows/timeline-block';
import type { TranscriptRow } from '../conversation/rows/transcript-row';
import { useLatest } from '../kit/use-latest';
import type { DeploymentTool } from '../screen-interfaces';

const TOOLS: readonly DeploymentTool[] = [
  'publish_current_workspace',
  'update_deployment_environment',
];

/**
 * Returns the deployment tool calls of the last turn, without canceled ones and those that haven't begun. A failed call
 * counts if it has a summary, because it may have changed the deployment.
 */
function callsOfLastTurn(rows: readonly TranscriptRow[]) {
  const last = rows.findLast(({ type }) => type === 'ai');
  const calls = last?.type === 'ai' ? listToolCalls(last.timelineBlocks ?? []) : [];
  return calls.flatMap(({ tool_call_id: id, tool_name, status, summary }) => {
    const hasBegun = status === 'completed' || (status !== 'canceled' && summary !== undefined);
    const tool = hasBegun && TOOLS.find((name) => name === tool_name);
    return tool ? [{ id, tool }] : [];
  });
}

/** Calls `onToolUsed` after an agent has changed a deployment while the chat is open. */
export function useDeploymentEnvironmentToolWatcher(
  conversationId: string | null,
  isLoaded: boolean,
  rows: readonly TranscriptRow[],
  onToolUsed: (tool: DeploymentTool) => void,
): void {
  const latest = useLatest(onToolUsed);
  const known = useRef<{ conversationId: string | null; ids: Set<string> | null }>({
    conversationId,
    ids: null,
  });
  useEffect(() => {
    if (known.current.conversationId !== conversationId) {
      known.current = { conversationId, ids: null };
    }
    if (!isLoaded) return;
    const { ids } = known.current;
    const calls = callsOfLastTurn(rows);
    known.current.ids = new Set([...(ids ?? []), ...calls.map(({ id }) => id)]);
    for (const { id, tool } of calls) if (ids && !ids.has(id)) latest()(tool);
  }, [conversationId, isLoaded, rows, latest]);
}
