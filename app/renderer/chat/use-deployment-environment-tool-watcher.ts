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
 * Returns the last turn's calls of tools that change deployments. Failed calls are included if they have a summary,
 * because they may have changed the deployment, too.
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
  const latestOnToolUsed = useLatest(onToolUsed);
  /**
   * The tool calls that aren't new, and therefore aren't reported. These include all calls from before the chat was
   * opened.
   */
  const known = useRef<{ conversationId: string | null; callIds: Set<string> | null }>({
    conversationId,
    callIds: null,
  });
  useEffect(() => {
    if (known.current.conversationId !== conversationId) {
      known.current = { conversationId, callIds: null };
    }
    if (!isLoaded) return;
    const previousIds = known.current.callIds;
    const calls = callsOfLastTurn(rows);
    known.current.callIds = new Set([...(previousIds ?? []), ...calls.map(({ id }) => id)]);
    if (!previousIds) return;
    for (const { id, tool } of calls) {
      if (!previousIds.has(id)) latestOnToolUsed()(tool);
    }
  }, [conversationId, isLoaded, rows, latestOnToolUsed]);
}
