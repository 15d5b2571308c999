import { describe, expect, it } from 'vitest';
import type { TraceGroup } from '../../conversation/rows/timeline-block';
import {
  nestTraceGroups,
  rowIdOf,
  type ToolCallRowNode,
  type TraceGroupNode,
} from './nest-trace-groups';
import { toolCall, traceGroup } from './tool-call-fixture';

/** Writes a row with its nested rows and groups in one line: "group[row(child, ownedGroup[…])]". */
const rowText = ({ snapshot, children, groups }: ToolCallRowNode): string => {
  const parts = [...children.map(rowText), ...groups.map(groupText)];
  return rowIdOf(snapshot) + (parts.length > 0 ? `(${parts.join(' ')})` : '');
};
const groupText = ({ id, narration, rows, owners }: TraceGroupNode): string =>
  `${id}[${[
    ...(narration ? [`"${narration}"`] : []),
    ...rows.map(rowText),
    ...owners.map(({ groups, failedRow }) =>
      [...groups.map(groupText), ...(failedRow ? [`!${rowText(failedRow)}`] : [])].join(' '),
    ),
  ].join(' ')}]`;
const treeOf = (...groups: TraceGroup[]) => nestTraceGroups(groups).map(groupText).join(' ');

const of = (parent_tool_call_id: string) => ({ parent_tool_call_id });
const inner = (id: string, owner: string) =>
  toolCall(owner, { inner_tool_call_id: id, row_level: 'inner' });
const agent = (id: string, status?: 'failed') =>
  toolCall(id, { tool_name: 'delegated_code', ...(status && { status }) });

describe('nestTraceGroups', () => {
  it.each<[string, TraceGroup[], string]>([
    [
      'nests inner calls and owned groups below their calls',
      [
        traceGroup('g', [toolCall('a'), inner('a1', 'a'), inner('z1', 'z')]),
        traceGroup('h', [toolCall('b')], of('a')),
      ],
      'g[a(a1 h[b]) z1]',
    ],
    [
      'replaces a coding agent by its groups, and adds its row if it failed',
      [
        traceGroup('g', [agent('a'), agent('b', 'failed'), agent('c')]),
        traceGroup('h', [toolCall('d')], of('a')),
        traceGroup('i', [toolCall('e')], of('b')),
      ],
      'g[h[d] i[e] !b]',
    ],
    [
      'places all groups of an unknown call at the position of the first one',
      [
        traceGroup('g', [toolCall('a')], of('z')),
        traceGroup('h', [toolCall('b')]),
        traceGroup('i', [toolCall('c')], of('z')),
      ],
      'g[a] i[c] h[b]',
    ],
    [
      'omits groups that own each other',
      [
        traceGroup('g', [toolCall('a')], of('b')),
        traceGroup('h', [toolCall('b')], of('a')),
        traceGroup('i', [toolCall('c')]),
      ],
      'i[c]',
    ],
    [
      'ends when a group owns itself because of a duplicate call ID',
      [traceGroup('g', [toolCall('a')]), traceGroup('h', [toolCall('a')], of('a'))],
      'g[a(h[a])]',
    ],
    [
      'omits a narration that repeats the first row',
      [
        traceGroup('g', [toolCall('Read a.ts')], { narration: ' read  A.ts' }),
        traceGroup('h', [], { narration: 'Then the next.' }),
        traceGroup('i', []),
        { narration: 'No calls at all' },
      ],
      'g[Read a.ts] h["Then the next."] 3["No calls at all"]',
    ],
  ])('%s', (_, groups, tree) => {
    expect(treeOf(...groups)).toBe(tree);
  });
});
