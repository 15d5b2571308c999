import { expect, it } from 'vitest';
import type { TranscriptRow, UserTranscriptRow } from '../../conversation/rows/transcript-row';
import { markdownToPlainPreview } from '../../kit/markdown-to-plain-preview';
import { createPromptReader, describeAnswer, promptOf } from './conversation-outline';
import { minimapTicks, previewTop, railGeometry, scrollTopForTick } from './minimap-ticks';
import { plainRows } from './page/plain-rows';

it.each([
  ['## A *heading*\n\n1. [one](http://x) `two`', 'A heading 1. one two'],
  ['> said\n```ts\ncode', 'said'],
  ['a'.repeat(200), `${'a'.repeat(119)}…`],
  ['![picture](x.png)', 'picture'],
])('creates a plain text preview of %j', (markdown, preview) => {
  expect(markdownToPlainPreview(markdown)).toBe(preview);
});

it.each([0, 1, 120, 121, 300, 1000])(
  'for %i prompts, each one belongs to exactly one mark of the minimap',
  (count) => {
    const prompts = Array.from({ length: count }, (_, place) => place);
    const ticks = minimapTicks(prompts);
    expect(ticks.length).toBe(Math.min(120, count));
    const covered = ticks.flatMap(({ first, clusterSize }) =>
      prompts.slice(first, first + clusterSize),
    );
    expect(covered).toEqual(prompts);
  },
);

it('scrolls a minimap that is higher than the available room', () => {
  expect(railGeometry(11, 600)).toEqual({ inset: 230, height: 600 });
  expect(railGeometry(101, 600)).toEqual({ inset: 48, height: 1496 });
  expect([60, 40, 580].map((tick) => scrollTopForTick(tick, 0, 600))).toEqual([null, 0, 280]);
  expect([0, 300, 900].map((tick) => previewTop(tick, 0, 600))).toEqual([12, 300, 588]);
});

it('finds the prompt to which a row belongs, and the beginning of its answer', () => {
  const rows = plainRows(0, 6);
  expect(['row-3', 'row-4', 'gone', null].map((key) => promptOf(rows, key))).toEqual([
    'row-2',
    'row-4',
    null,
    null,
  ]);
  expect(describeAnswer(rows, 'row-2')).toMatch(/^The notes wait .{300,}…$/);
  expect(describeAnswer(rows.slice(0, 3), 'row-2')).toBe('');
  const [prompt, answer, steering] = rows as [UserTranscriptRow, TranscriptRow, UserTranscriptRow];
  const steered = { ...answer, steering: [{ prompt: steering, blockId: null }] } as TranscriptRow;
  const turn = [prompt, steered, ...rows.slice(5)];
  const keys = ['row-1', 'row-2', 'row-5'];
  expect(keys.map((key) => promptOf(turn, key))).toEqual(['row-0', 'row-2', 'row-2']);
  expect(createPromptReader()(turn)).toEqual([prompt, steering]);
  expect(describeAnswer(turn, 'row-2')).toMatch(/^The notes wait/);
});
