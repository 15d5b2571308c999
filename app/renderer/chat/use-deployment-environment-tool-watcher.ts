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
  const lastAnswer = rows.findLast(({ type }) => type === 'ai');
  const calls = lastAnswer?.type === 'ai' ? listToolCalls(lastAnswer.timelineBlocks ?? []) : [];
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
  const reportedCalls = useRef<{ conversationId: string | null; ids: Set<string> | null }>({
    conversationId,
    ids: null,
  });
  useEffect(() => {
    if (reportedCalls.current.conversationId !== conversationId) {
      reportedCalls.current = { conversationId, ids: null };
    }
    if (!isLoaded) return;
    const { ids } = reportedCalls.current;
    const calls = callsOfLastTurn(rows);
    reportedCalls.current.ids = new Set([...(ids ?? []), ...calls.map(({ id }) => id)]);
    for (const { id, tool } of calls) if (ids && !ids.has(id)) latest()(tool);
  }, [conversationId, isLoaded, rows, latest]);
}
