import type { ToolCall } from '../../conversation/rows/timeline-block';

/**
 * The tools that start coding agents. The chat shows the agent's steps instead of the tool call, unless the call has
 * failed.
 */
const CODING_AGENTS: ReadonlySet<string> = new Set([
  'apply_code_change',
  'delegated_code',
  'explore_code',
  'remediate_code',
  'review_code',
  'run_project_check',
]);

const nameOf = ({ tool_name }: ToolCall) => tool_name.trim().toLowerCase();

/** Returns whether the tool call was made within another tool call. */
export const isNestedToolCall = ({ row_level }: ToolCall): boolean => row_level === 'inner';

export const isCodingAgentToolCall = (call: ToolCall): boolean => CODING_AGENTS.has(nameOf(call));

export function isHiddenToolCall(call: ToolCall): boolean {
  const name = nameOf(call);
  if (name === 'orchestrator_capabilities') return true;
  return isNestedToolCall(call) && (name === 'claude_code' || name === 'codex_code');
}

export const isVisibleToolCall = (call: ToolCall): boolean =>
  !isCodingAgentToolCall(call) && !isHiddenToolCall(call);

export const isRunningToolCall = ({ status }: ToolCall): boolean =>
  status === 'running' || status === 'progress';
