import { isAwaitingPermission } from '../../../../base/common/permission-status';
import type { ToolCall } from '../../conversation/rows/timeline-block';
import { toolCallSummaryLine } from './count-tool-calls';
import type { ToolCallRowNode } from './nest-trace-groups';
import { commandFromArguments } from './tool-call-arguments';
import { isRunningToolCall } from './tool-call-kind';
import { toolCallLiveLabel } from './tool-call-live-label';
import { toolCallSummaryMeta } from './tool-call-summary-meta';

export const collectToolCalls = (rows: readonly ToolCallRowNode[]): ToolCall[] =>
  rows.flatMap(({ snapshot, children }) => [snapshot, ...children.map((row) => row.snapshot)]);

export const countFailedCalls = (calls: readonly ToolCall[]): number =>
  calls.filter(({ status }) => status === 'failed').length;

/** Counts canceled calls by their reason, such as "1 not allowed". */
export function describeCanceledCalls(calls: readonly ToolCall[]): string {
  const counts = new Map<string, number>();
  for (const { status, summary } of calls) {
    const reason = summary?.trim() || 'canceled';
    if (status === 'canceled') counts.set(reason, (counts.get(reason) ?? 0) + 1);
  }
  return [...counts].map(([reason, count]) => `${count} ${reason}`).join(', ');
}

export interface ToolCallRowState {
  statusText: string;
  summary: string;
  summaryTitle?: string;
  hasNestedFailure: boolean;
  isAsked: boolean;
}

/** Returns the texts of a collapsed row, which summarize the calls nested below it. */
function summarizeNestedCalls(rows: readonly ToolCallRowNode[], calls: readonly ToolCall[]) {
  const summary = toolCallSummaryLine(calls);
  const runningRow = rows.findLast((row) => isRunningToolCall(row.snapshot));
  const statusText = runningRow ? toolCallLiveLabel(runningRow.snapshot) : summary;
  return { statusText, summary, isAsked: isAwaitingPermission(statusText) };
}

/**
 * Returns what the row of a tool call shows. While it is collapsed, the row also summarizes the calls nested below it.
 */
export function getToolCallRowState(
  { snapshot, children, groups }: ToolCallRowNode,
  isOpen: boolean,
): ToolCallRowState {
  const { status = 'completed', display_verb = '', raw_arguments_text } = snapshot;
  const isRunning = isRunningToolCall(snapshot);
  const nestedRows = [...children, ...groups.flatMap((group) => group.rows)];
  const nestedCalls = collectToolCalls(nestedRows);
  // Whether to report that a nested call failed. If the outer call failed too, its row already shows a failure.
  const hasNestedFailure = status !== 'failed' && countFailedCalls(nestedCalls) > 0;

  // Summarizes only running and completed calls. A call that has failed or was stopped shows its result.
  const canSummarize = status === 'completed' || isRunning;
  if (!isOpen && nestedRows.length > 0 && canSummarize) {
    return { ...summarizeNestedCalls(nestedRows, nestedCalls), hasNestedFailure };
  }
  const command = commandFromArguments(raw_arguments_text);
  const { label, title } = toolCallSummaryMeta(snapshot.summary ?? '', command, display_verb);
  const statusText = snapshot.status_text?.trim() ?? '';
  return {
    statusText,
    summary: label,
    summaryTitle: title,
    hasNestedFailure,
    isAsked: isRunning && isAwaitingPermission(statusText),
  };
}
