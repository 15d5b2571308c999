/*
 * Builds fixed agent turns for display. Small builders fill in the fields that a tool call, a
 * group or a block needs, and larger functions nest them into whole turns. The builders draw their
 * ids from one shared counter, so an id depends on the order in which the module creates its
 * samples. The exported constants are built once, when the module loads, and `longTurn` comes
 * first: its 800 calls, 100 groups and one block use up the numbers 1 to 901.
 */
import type { TimelineBlock, ToolCall, TraceGroup } from '../../conversation/rows/timeline-block';

/** Sample turns in the agent runtime's format, with all kinds of blocks. */

let made = 0;
/**
 * The caller's `facts` are spread last, so they can replace any default, even the id. The counter
 * moves on in that case too, which leaves a gap in the numbers.
 */
const call = (
  display_verb: string,
  display_target: string,
  facts: Partial<ToolCall> = {},
): ToolCall => ({
  tool_call_id: `call-${++made}`,
  tool_name: 'tool',
  status: 'completed',
  display_verb,
  display_target,
  ...facts,
});
/**
 * Arguments are evaluated first, so the calls in a group have lower numbers than the group itself.
 * In `longTurn`, `call-1` to `call-8` belong to `group-9`.
 */
const group = (tool_calls: ToolCall[], narration = '', facts: Partial<TraceGroup> = {}) => ({
  group_id: `group-${++made}`,
  narration,
  tool_calls,
  ...facts,
});
/**
 * `order` repeats the number in `block_id`, because the line with the id has already raised the
 * counter. Blocks therefore sort in the order of their creation, with gaps for the calls and
 * groups made in between. The cast accepts any string as `kind`, so the compiler doesn't catch a
 * misspelled one.
 */
const block = (
  kind: string,
  facts: Partial<TimelineBlock> | { groups: TraceGroup[] },
): TimelineBlock => ({
  block_id: `block-${++made}`,
  kind: kind as TimelineBlock['kind'],
  order: made,
  scope: 'intermediate',
  status: 'completed',
  ...facts,
});
const delegate = (args: object) =>
  call('Delegate', 'task', {
    tool_name: 'delegate_task',
    raw_arguments_text: JSON.stringify(args),
  });

/**
 * `steps` repeats this list four times to get a result of 16 lines.
 */
const output = [
  '✓ saves a draft with every change 4 ms',
  '✓ keeps the order of edits 12 ms',
  '✓ restores waiting drafts after a restart 5 ms',
  '✓ drops what the server has confirmed 10 ms',
];
/**
 * The text is put between single quotes without escaping, so it must not contain a single quote
 * itself.
 */
const command = (text: string) => JSON.stringify({ command: `bash -lc '${text}'` });

/**
 * Each run creates blocks with new ids, so the two turns that use these steps share none. One run
 * takes 21 numbers: 14 calls, 6 groups and the block, which makes the first result `block-922`.
 * The `rg` call keeps the status `completed` although its summary says `exit=2`, whereas the lint
 * and typecheck calls are marked as failed.
 */
const steps = (): TimelineBlock =>
  block('assistant_trace', {
    groups: [
      group([delegate({ role: 'test reviewer', title: 'check the restart path' })]),
      group(
        [
          call('Read', '/home/me/notes/src/sync/draft-queue.ts'),
          call('Search', "'enqueue(' in src", { summary: '4 matches' }),
          call('Search', "'localStorage' in src/sync", { summary: '0 matches' }),
          call('Read', 'src/sync/draft.ts'),
          call('Read', 'src/sync/index.ts'),
        ],
        'The queue needs a store of its own. First, who writes to it today.',
      ),
      group([
        call('Run', 'npm test', {
          summary: 'exit=0',
          raw_arguments_text: command('npm test'),
          raw_result_excerpt: [...output, ...output, ...output, ...output].join('\n'),
        }),
      ]),
      group([
        call('Edit', 'src/sync/draft-queue.ts', { summary: '+18 -4' }),
        call('Edit', 'src/sync/draft-store.ts', { summary: '+27' }),
        call('Run', 'npm run lint', { status: 'failed', raw_error_excerpt: 'No such script' }),
        call('List', 'src'),
        call('Browse', 'https://example.org'),
      ]),
      group([
        call('Run', 'rg fsync src | head', {
          summary: 'exit=2',
          raw_arguments_text: command('rg fsync src | head'),
        }),
      ]),
      group([
        call('Run', 'npm run typecheck', {
          status: 'failed',
          raw_arguments_text: command('npm run typecheck'),
          raw_error_excerpt:
            'src/sync/draft-queue.ts:24:31\\nProperty ‘load’ is missing in type ‘MemoryStore’.',
        }),
      ]),
    ],
  });

const createDelegatedBlock = (): TimelineBlock => {
  // Must exist before the groups are built, because the second group refers to its id.
  const owner = call('Asked Codex', 'to mend the store', {
    tool_name: 'delegated_code',
    status: 'failed',
    icon_kind: 'codex',
    credential_provenance: { executor: 'codex', credential_source: 'api_key' },
    raw_error_excerpt: JSON.stringify({ title: 'Stopped', message: 'The agent ran out of time.' }),
  });
  const parent = call('Review', 'the change');
  // Takes over the id of `parent`, so `inner_tool_call_id` is what tells the two calls apart.
  const inner = call('Read', 'src/sync/index.ts', {
    tool_call_id: parent.tool_call_id,
    inner_tool_call_id: 'inner-1',
    row_level: 'inner',
  });
  // The groups stay in one flat list. Only `parent_tool_call_id` ties the second group to the call
  // of `owner` in the first.
  return block('assistant_trace', {
    groups: [
      group([owner, parent, inner], 'Two others look at it.'),
      group([call('Read', 'a.ts'), call('Edit', 'a.ts')], 'The store forgets its last entry.', {
        parent_tool_call_id: owner.tool_call_id,
      }),
    ],
  });
};

/**
 * The last two blocks replace the default scope with `final`; the five before them stay
 * intermediate. The numbers in the diff have to agree with its patch: one kept and one removed
 * line give the old length 2, one kept and two added lines give the new length 3.
 */
const createResultBlocks = (): TimelineBlock[] => [
  block('markdown', { data: { content: 'The new test fails on the old queue, as it shall.' } }),
  block('user_steer', { data: { content: 'Leave network drives for later, only write it down.' } }),
  block('diff', {
    data: {
      executor: 'claude',
      producer_display: { verb: 'Apply', target: 'the change' },
      file_diffs: [
        {
          path: 'src/sync/draft-queue.ts',
          additions: 2,
          deletions: 1,
          patch:
            '@@ -31,2 +31,3 @@\n   enqueue(draft: Draft) {\n-    this.waiting.push(draft);\n+    this.waiting.set(draft.id, draft);\n+    this.store.save([...this.waiting.values()]);\n',
        },
      ],
    },
  }),
  block('artifact', {
    data: { document_kind: 'doc', path: 'docs/how-drafts-travel.md', size: 12_000 },
  }),
  block('wireframe_artifact', {
    data: {
      ref: {
        title: 'Status bar',
        summary_text: 'The number of waiting drafts, and what holds them up',
        path: 'wireframes/status-bar.html',
        revision: 3,
      },
    },
  }),
  block('summary', {
    scope: 'final',
    data: {
      content: `## Drafts outlive a quit\n\n${'Every change is written to the notebook’s own folder **before** it is sent, so that whatever ends the application costs nothing. '.repeat(8)}`,
    },
  }),
  block('markdown', { scope: 'final', data: { content: 'Done.' } }),
];

/** A turn that is about as long as turns get in practice. */
export const longTurn: TimelineBlock[] = [
  block('assistant_trace', {
    status: 'running',
    groups: Array.from({ length: 100 }, (_, place) =>
      group(
        Array.from({ length: 8 }, (__, part) => call('Read', `src/part-${place}/file-${part}.ts`)),
        `Now part ${place}.`,
      ),
    ),
  }),
];

/**
 * `satisfies` checks the samples but keeps their exact keys, so a misspelled name such as
 * `turns.runing` is a compile error. In `handedOver`, the steps must be created before the
 * results, or `order` would contradict the positions in the array.
 */
export const turns = {
  running: [steps()],
  delegated: [createDelegatedBlock()],
  handedOver: [steps(), ...createResultBlocks()],
} satisfies Record<string, TimelineBlock[]>;
