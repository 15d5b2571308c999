/*
 * Checks the steps from prompts to minimap: Markdown becomes plain text, prompts are grouped into
 * marks, marks get their positions, and row keys are traced back to prompts and answers. The
 * functions are called directly with plain values and sample rows, so no component is rendered.
 */
import { expect, it } from 'vitest';
import type { TranscriptRow, UserTranscriptRow } from '../../conversation/rows/transcript-row';
import { markdownToPlainPreview } from '../../kit/markdown-to-plain-preview';
import {
  createPromptSelector,
  findPrecedingPromptKey,
  getAnswerPreview,
} from './conversation-outline';
import {
  calculateMinimapSize,
  calculatePromptPreviewTop,
  createMinimapTicks,
  findMinimapScrollTopForTick,
} from './minimap-ticks';
import { createSampleRows } from './page/sample-rows';

it.each([
  ['## A *heading*\n\n1. [one](http://x) `two`', 'A heading 1. one two'],
  ['> said\n```ts\ncode', 'said'],
  ['a'.repeat(200), `${'a'.repeat(119)}…`],
  ['![picture](x.png)', 'picture'],
])('creates a plain text preview of %j', (markdown, preview) => {
  expect(markdownToPlainPreview(markdown)).toBe(preview);
});

// 120 is the last count at which each prompt has its own mark; 121 is the first that needs a
// cluster.
it.each([0, 1, 120, 121, 300, 1000])(
  'for %i prompts, each one belongs to exactly one mark of the minimap',
  (count) => {
    const prompts = Array.from({ length: count }, (_, place) => place);
    const ticks = createMinimapTicks(prompts);
    expect(ticks.length).toBe(Math.min(120, count));
    // Each prompt equals its own index, so a gap, an overlap or a wrong order would show up in the
    // joined slices.
    const covered = ticks.flatMap(({ first, clusterSize }) =>
      prompts.slice(first, first + clusterSize),
    );
    expect(covered).toEqual(prompts);
  },
);

it('makes the minimap scrollable if its marks need more room than there is', () => {
  // Both results fit steps of 14px: 10 steps take 140 and leave 230 on either side of 600, while
  // 100 steps take 1400, plus 48 at each end.
  expect(calculateMinimapSize(11, 600)).toEqual({ inset: 230, height: 600 });
  expect(calculateMinimapSize(101, 600)).toEqual({ inset: 48, height: 1496 });
  // 580 minus half the view gives 280. The same sum for 40 is negative and becomes 0, and 60 needs
  // no scrolling.
  expect([60, 40, 580].map((tick) => findMinimapScrollTopForTick(tick, 0, 600))).toEqual([
    null,
    0,
    280,
  ]);
  expect([0, 300, 900].map((tick) => calculatePromptPreviewTop(tick, 0, 600))).toEqual([
    12, 300, 588,
  ]);
});

it('finds the prompt to which a row belongs, and the beginning of its answer', () => {
  const rows = createSampleRows(0, 6);
  expect(['row-3', 'row-4', 'gone', null].map((key) => findPrecedingPromptKey(rows, key))).toEqual([
    'row-2',
    'row-4',
    null,
    null,
  ]);
  expect(getAnswerPreview(rows, 'row-2')).toMatch(/^The notes wait .{300,}…$/);
  // The slice ends with the prompt itself, so there is no answer yet.
  expect(getAnswerPreview(rows.slice(0, 3), 'row-2')).toBe('');
  const [prompt, answer, steering] = rows as [UserTranscriptRow, TranscriptRow, UserTranscriptRow];
  const steered = { ...answer, steering: [{ prompt: steering, blockId: null }] } as TranscriptRow;
  // Here `row-2` exists only as a steering prompt inside `row-1`, and `row-5` is the answer that
  // follows.
  const turn = [prompt, steered, ...rows.slice(5)];
  const keys = ['row-1', 'row-2', 'row-5'];
  expect(keys.map((key) => findPrecedingPromptKey(turn, key))).toEqual(['row-0', 'row-2', 'row-2']);
  expect(createPromptSelector()(turn)).toEqual([prompt, steering]);
  expect(getAnswerPreview(turn, 'row-2')).toMatch(/^The notes wait/);
});
