import type { ToolCall } from '../../conversation/rows/timeline-block';

/** These stand for the groups of steps that they own, and get a row only when they fail. */
const CODING_AGENTS: ReadonlySet<string> = new Set([
  'apply_code_change',
  'delegated_code',
  'explore_code',
  'remediate_code',
  'review_code',
  'run_project_check',
]);

const nameOf = ({ tool_name }: ToolCall) => tool_name.trim().toLowerCase();

/** A call that was made inside another one. */
export const isInnerToolCall = ({ row_level }: ToolCall): boolean => row_level === 'inner';

export const isCodingAgentToolCall = (call: ToolCall): boolean => CODING_AGENTS.has(nameOf(call));

export function isHiddenToolCall(call: ToolCall): boolean {
  const name = nameOf(call);
  if (name === 'orchestrator_capabilities') return true;
  return isInnerToolCall(call) && (name === 'claude_code' || name === 'codex_code');
}

export const isVisibleToolCall = (call: ToolCall): boolean =>
  !isCodingAgentToolCall(call) && !isHiddenToolCall(call);

export const isRunningToolCall = ({ status }: ToolCall): boolean =>
  status === 'running' || status === 'progress';
