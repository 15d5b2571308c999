import type { ToolCall, TraceGroup } from '../../conversation/rows/timeline-block';
import { isCodingAgentToolCall, isNestedToolCall, isVisibleToolCall } from './tool-call-kind';
import { toolCallLiveLabel } from './tool-call-live-label';

/** A tool call with the rows and groups that are nested below it. */
export interface ToolCallRowNode {
  snapshot: ToolCall;
  children: ToolCallRowNode[];
  groups: TraceGroupNode[];
}

export interface OwnerNode {
  id: string;
  groups: TraceGroupNode[];
  failedRow: ToolCallRowNode | null;
}

export interface TraceGroupNode {
  id: string;
  isOwned: boolean;
  narration: string;
  rows: ToolCallRowNode[];
  owners: OwnerNode[];
}

type GroupsOf = (call: ToolCall) => TraceGroupNode[];

const isTopLevel = (call: ToolCall) => !isNestedToolCall(call) && !call.inner_tool_call_id;

export const getToolCallRowId = ({ inner_tool_call_id, tool_call_id }: ToolCall): string =>
  inner_tool_call_id || tool_call_id;

/** Creates the rows of all visible tool calls. The rows of inner calls are nested below the row of their outer call. */
export function nestToolCalls(
  calls: readonly ToolCall[],
  groupsOf: GroupsOf = () => [],
): ToolCallRowNode[] {
  const visibleCalls = calls.filter(isVisibleToolCall);
  /** The rows of tool calls made within another call, by the ID of that outer call. */
  const childrenById = new Map<string, ToolCallRowNode[]>();
  for (const { inner_tool_call_id, tool_call_id } of visibleCalls) {
    if (!inner_tool_call_id) childrenById.set(tool_call_id, []);
  }

  const roots: ToolCallRowNode[] = [];
  for (const snapshot of visibleCalls) {
    // Finds the inner calls of an outer call. This also works if `snapshot` is an inner call, because its
    // `tool_call_id` is then the ID of its outer call.
    const innerRows = childrenById.get(snapshot.tool_call_id);
    const isOuterCall = !snapshot.inner_tool_call_id;
    const children = isOuterCall ? (innerRows ?? []) : [];
    const row = { snapshot, children, groups: groupsOf(snapshot) };
    const isNested = !isOuterCall && isNestedToolCall(snapshot);
    const siblings = isNested ? (innerRows ?? roots) : roots;
    siblings.push(row);
  }
  return roots;
}

const FAILED: readonly unknown[] = ['failed', 'canceled', 'interrupted'];

function findOwners(calls: readonly ToolCall[], groupsOf: GroupsOf): OwnerNode[] {
  return calls
    .filter((call) => isTopLevel(call) && !isVisibleToolCall(call))
    .map((snapshot) => ({
      id: snapshot.tool_call_id,
      groups: groupsOf(snapshot),
      failedRow:
        isCodingAgentToolCall(snapshot) && FAILED.includes(snapshot.status)
          ? { snapshot, children: [], groups: [] }
          : null,
    }))
    .filter(({ groups, failedRow }) => groups.length > 0 || failedRow);
}

const normalize = (text = '') => text.trim().replace(/\s+/g, ' ').toLowerCase();

/**
 * Returns the text that the agent wrote before its tool calls, or an empty text if the first call's label says the
 * same.
 */
function narrationOf({ narration, tool_calls: [first] = [] }: TraceGroup): string {
  const text = narration?.trim() ?? '';
  const isRepeated =
    first &&
    [toolCallLiveLabel(first), first.display_verb].some((b) => normalize(b) === normalize(text));
  return isRepeated ? '' : text;
}

/**
 * Arranges groups of tool calls as a tree. A group that belongs to a tool call is placed below that call. Leaves out
 * groups that would form a cycle.
 */
export function nestTraceGroups(groups: readonly TraceGroup[]): TraceGroupNode[] {
  const calls = groups.flatMap(({ tool_calls = [] }) => tool_calls);
  const callIds = new Set(calls.filter(isTopLevel).map(({ tool_call_id }) => tool_call_id));
  const groupsByCallId = new Map<string, TraceGroup[]>();
  const roots: { isOwned: boolean; members: TraceGroup[] }[] = [];
  for (const group of groups) {
    const ownerId = group.parent_tool_call_id?.trim();
    const siblings = ownerId ? groupsByCallId.get(ownerId) : undefined;
    if (siblings) {
      siblings.push(group);
      continue;
    }
    const members = [group];
    if (ownerId) groupsByCallId.set(ownerId, members);
    const isOwnerKnown = ownerId && callIds.has(ownerId);
    if (!isOwnerKnown) roots.push({ isOwned: Boolean(ownerId), members });
  }

  const takeGroupsOf: GroupsOf = (call) => {
    const callGroups = isTopLevel(call) ? groupsByCallId.get(call.tool_call_id) : undefined;
    if (!callGroups) return [];
    // Prevents endless recursion if the groups form a cycle.
    groupsByCallId.delete(call.tool_call_id);
    return callGroups.flatMap((group) => nestGroup(group, true));
  };
  const nestGroup = (group: TraceGroup, isOwned: boolean): TraceGroupNode[] => {
    const { tool_calls = [], group_id } = group;
    const node = {
      id: group_id ?? String(groups.indexOf(group)),
      isOwned,
      narration: narrationOf(group),
      rows: nestToolCalls(tool_calls, takeGroupsOf),
      owners: findOwners(tool_calls, takeGroupsOf),
    };
    const isEmpty = !node.narration && node.rows.length === 0 && node.owners.length === 0;
    return isEmpty ? [] : [node];
  };
  return roots.flatMap(({ members, isOwned }) =>
    members.flatMap((group) => nestGroup(group, isOwned)),
  );
}
