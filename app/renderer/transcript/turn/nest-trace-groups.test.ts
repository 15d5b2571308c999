/*
 * Checks the tree that nestTraceGroups builds by comparing it with a compact text. Each case lists
 * flat groups, treeOf nests them, and rowText and groupText call each other to print the result.
 * In that text, square brackets hold the contents of a group, round brackets hold what is nested
 * below a call, and an exclamation mark precedes the row of a failed agent.
 */
import { describe, expect, it } from 'vitest';
import type { TraceGroup } from '../../conversation/rows/timeline-block';
import {
  getToolCallRowId,
  nestTraceGroups,
  type ToolCallRowNode,
  type TraceGroupNode,
} from './nest-trace-groups';
import { createTraceGroup, toolCall } from './tool-call-fixture';

/**
 * Inner calls are printed before owned groups, so "a(a1 h[b])" means that call a has the inner
 * call a1 and owns group h.
 */
const rowText = ({ snapshot, children, groups }: ToolCallRowNode): string => {
  const parts = [...children.map(rowText), ...groups.map(groupText)];
  return getToolCallRowId(snapshot) + (parts.length > 0 ? `(${parts.join(' ')})` : '');
};
/**
 * Owners come after all rows, whatever the order of the calls in the group was.
 */
const groupText = ({ id, narration, rows, owners }: TraceGroupNode): string =>
  `${id}[${[
    ...(narration ? [`"${narration}"`] : []),
    ...rows.map(rowText),
    ...owners.map(({ groups, failedRow }) =>
      [...groups.map(groupText), ...(failedRow ? [`!${rowText(failedRow)}`] : [])].join(' '),
    ),
  ].join(' ')}]`;
const treeOf = (...groups: TraceGroup[]) => nestTraceGroups(groups).map(groupText).join(' ');

/**
 * Marks a group as belonging to the call with this ID.
 */
const of = (parent_tool_call_id: string) => ({ parent_tool_call_id });
/**
 * An inner call carries the ID of its outer call as its tool_call_id, so the owner is passed
 * first. In the first case z has no row, which leaves z1 at the top level of its group.
 */
const inner = (id: string, owner: string) =>
  toolCall(owner, { inner_tool_call_id: id, row_level: 'inner' });
/**
 * The status is added only if given, so that the fixture's own value isn't overwritten with
 * undefined.
 */
const agent = (id: string, status?: 'failed') =>
  toolCall(id, { tool_name: 'delegated_code', ...(status && { status }) });

describe('nestTraceGroups', () => {
  // In the case of the duplicate ID, taking the groups of a removes them from the map, so the
  // second a finds none. In the last case, group i is dropped as empty, and the group without an
  // ID is named by its index, 3.
  it.each<[string, TraceGroup[], string]>([
    [
      'nests inner calls and owned groups below their calls',
      [
        createTraceGroup('g', [toolCall('a'), inner('a1', 'a'), inner('z1', 'z')]),
        createTraceGroup('h', [toolCall('b')], of('a')),
      ],
      'g[a(a1 h[b]) z1]',
    ],
    [
      'replaces a coding agent by its groups, and adds its row if it failed',
      [
        createTraceGroup('g', [agent('a'), agent('b', 'failed'), agent('c')]),
        createTraceGroup('h', [toolCall('d')], of('a')),
        createTraceGroup('i', [toolCall('e')], of('b')),
      ],
      'g[h[d] i[e] !b]',
    ],
    [
      'places all groups of an unknown call at the position of the first one',
      [
        createTraceGroup('g', [toolCall('a')], of('z')),
        createTraceGroup('h', [toolCall('b')]),
        createTraceGroup('i', [toolCall('c')], of('z')),
      ],
      'g[a] i[c] h[b]',
    ],
    [
      'omits groups that own each other',
      [
        createTraceGroup('g', [toolCall('a')], of('b')),
        createTraceGroup('h', [toolCall('b')], of('a')),
        createTraceGroup('i', [toolCall('c')]),
      ],
      'i[c]',
    ],
    [
      'ends when a group owns itself because of a duplicate call ID',
      [createTraceGroup('g', [toolCall('a')]), createTraceGroup('h', [toolCall('a')], of('a'))],
      'g[a(h[a])]',
    ],
    [
      'omits a narration that repeats the first row',
      [
        createTraceGroup('g', [toolCall('Read a.ts')], { narration: ' read  A.ts' }),
        createTraceGroup('h', [], { narration: 'Then the next.' }),
        createTraceGroup('i', []),
        { narration: 'No calls at all' },
      ],
      'g[Read a.ts] h["Then the next."] 3["No calls at all"]',
    ],
  ])('%s', (_, groups, tree) => {
    expect(treeOf(...groups)).toBe(tree);
  });
});
