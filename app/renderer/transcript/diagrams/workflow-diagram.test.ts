/*
 * Checks how a JSON description of a workflow becomes Mermaid text, and which descriptions are
 * turned down with null. The helpers build a small valid diagram, and each case overrides just the
 * fields it is about.
 */
import { expect, it } from 'vitest';
import { workflowDiagramToMermaid } from './workflow-diagram';

const toMermaid = (diagram: unknown) => workflowDiagramToMermaid(JSON.stringify(diagram));
const node = (facts: object = {}) => ({ id: 'a', title: 'A', ...facts });
const flow = (facts: object = {}) => ({ kind: 'flow', nodes: [node()], edges: [], ...facts });

it('converts flow, sequence and state diagrams to Mermaid', () => {
  const status = { label: 'new', tone: 'success' };
  const edges = [
    { from: 'a', to: 'b', label: '`x`|y' },
    { from: 'b', to: 'a', arrow: 'both', line: 'dashed' },
  ];
  // The first node has a description but no status, and the second the reverse, so both optional
  // lines of a card are covered.
  const nodes = [node({ title: '"A" & <b>;', description: 'on #1' }), node({ id: 'b', status })];
  // The status comes before the bold title and the description after it. The card layout relies on
  // this order to tell them apart, and finds the cards by the class workflow-card.
  expect(toMermaid(flow({ nodes, edges, direction: 'LR' }))?.split('\n  ')).toEqual([
    'flowchart LR',
    'a["<strong>#quot;A#quot; #amp; #lt;b#gt;,</strong><br/>on #35;1"]',
    'b["new<br/><strong>A</strong>"]',
    'a -->|"#96;x#96;#124;y"| b',
    'b <-.-> a',
    'class a,b workflow-card',
    'class b status-success',
  ]);
  expect(toMermaid({ kind: 'flow', nodes: [], edges: [] })).toBe('flowchart TB');
  expect(
    toMermaid({
      kind: 'sequence',
      participants: [{ id: 'a', label: 'A' }],
      messages: [{ from: 'a', to: 'a', label: 'hi', line: 'dashed' }],
    }),
  ).toBe('sequenceDiagram\n  participant a as A\n  a-->>a: hi');
  // The ID "end" is accepted for a state, although a flow diagram with it is rejected below.
  expect(
    toMermaid({
      kind: 'state',
      states: [{ id: 'end', label: 'E' }],
      transitions: [{ from: 'end', to: 'end', label: 'again' }],
      initial: 'end',
      final: ['end'],
    })?.split('\n  '),
  ).toEqual([
    'stateDiagram-v2',
    'state "E" as end',
    '[*] --> end',
    'end --> end: again',
    'end --> [*]',
  ]);
});

/**
 * Gives each node its own ID, so that the check for duplicates can't cause the rejection.
 */
const many = (count: number) =>
  Array.from({ length: count }, (_, index) => node({ id: `n${index}` }));

// "toString" exists on every plain object, so a careless lookup by kind would find it. In the last
// case, 100 nodes and titles of 200 characters are each allowed, so only the total length can be
// the reason.
it.each([
  ['of an unknown kind', { ...flow(), kind: 'toString' }],
  ['in a list', [flow()]],
  ['with a reserved ID', flow({ nodes: [node({ id: 'end' })] })],
  ['with a duplicate ID', flow({ nodes: [node(), node()] })],
  ['with an edge to a missing node', flow({ edges: [{ from: 'a', to: 'b' }] })],
  ['with an empty field', flow({ nodes: [node({ description: null })] })],
  ['with a blank title', flow({ nodes: [node({ title: ' ' })] })],
  ['with a title that is too long', flow({ nodes: [node({ title: 'x'.repeat(241) })] })],
  ['with an unknown tone', flow({ nodes: [node({ status: { label: 'x', tone: 'pink' } })] })],
  ['with too many nodes', flow({ nodes: many(101) })],
  [
    'that gets too long',
    flow({ nodes: many(100).map((one) => ({ ...one, title: 'x'.repeat(200) })) }),
  ],
])('rejects a diagram %s', (_, diagram) => expect(toMermaid(diagram)).toBeNull());

it('workflowDiagramToMermaid returns null for incomplete JSON, but not for the largest allowed diagram', () => {
  // Exactly 100 nodes and 240 characters pass, while 101 and 241 are rejected above.
  expect(toMermaid(flow({ nodes: many(100) }))).not.toBeNull();
  expect(toMermaid(flow({ nodes: [node({ title: 'x'.repeat(240) })] }))).not.toBeNull();
  expect(workflowDiagramToMermaid('{ "kind": ')).toBeNull();
});
