/*
 * Tests the calculations behind the diff list without rendering anything. Small patches and
 * generated files go through the real parsers, and the resulting columns, positions, texts and
 * matches are compared with values worked out by hand. The layout tests write pixels as plain
 * numbers: 24 for a row, 36 for a card's header and 12 for the rest of an expanded card. Changing
 * one of these sizes in the layout therefore means changing the tests too.
 */
import { describe, expect, it } from 'vitest';
import { runWithoutPausing } from '../../../../base/common/pausable-work';
import {
  countLineNumberDigits,
  countPatchLineNumberDigits,
  parseHunks,
} from '../../transcript/files/read-hunks';
import {
  getLineTop,
  getScrollTopAfterChange,
  getVisibleCardRange,
  getVisibleRowRange,
  HEADER_HEIGHT,
  layoutCards,
  ROW_HEIGHT,
} from './card-layout';
import { buildDiffColumns, type DiffRow, isHunk } from './diff-columns';
import { getSelectedText } from './diff-selection';
import { findMatches } from './search-matches';
import { readFileTexts } from './use-file-colors';
import { parseWorkingTreeDiff, type WorkingTreeDiffFile } from './working-tree-diff';

/**
 * Writes a row as a short code: `@` for a hunk header, `.` for a gap, otherwise the first letter
 * of its kind and its text, so that a removed line "a" becomes `ra`.
 */
const shown = (row: DiffRow) => (row ? (isHunk(row) ? '@' : `${row.kind[0]}${row.text}`) : '.');
const columnsOf = (patch: string, viewMode: 'unified' | 'split') =>
  buildDiffColumns(parseHunks(patch), viewMode).map((column) => column.map(shown).join(' '));

// In the third case, one removed line faces two added ones, so the left column gets a gap beside
// `y`. This keeps the unchanged `b` in the same row on both sides.
it.each([
  ['@@ -1,3 +1 @@\n-a\n-b\n-c\n+x', ['@ ra rb rc', '@ ax . .']],
  ['@@ -0,0 +1,2 @@\n+x\n+y', ['@ . .', '@ ax ay']],
  ['@@ -1,3 +1,4 @@\n-a\n+x\n+y\n b\n-c\n+z', ['@ ra . cb rc', '@ ax ay cb az']],
  ['@@ -1,2 +1,1 @@\n-a\n+x\n-b\n@@ -9 +9 @@\n c', ['@ ra rb @ cc', '@ ax . @ cc']],
])('places removed and added lines side by side (%j)', (patch, columns) => {
  expect(columnsOf(patch, 'split')).toEqual(columns);
  const all = parseHunks(patch).flatMap((hunk) => [hunk, ...hunk.lines]);
  expect(columnsOf(patch, 'unified')).toEqual([all.map(shown).join(' ')]);
});

// The last line number decides: 11 lines from 90 on end at 100, which has 3 digits. The 2026 after
// the closing `@@` must not count, or the result would be 4.
it.each([
  ['@@ -1,1000 +1 @@', 4],
  ['@@ -0,0 +1,99 @@', 2],
  ['@@ -8 +8 @@\n@@ -90,5 +90,11 @@ case 2026', 3],
])('calculates the width of the longest line number (%j)', (patch, digits) => {
  expect(countLineNumberDigits(parseHunks(patch))).toBe(digits);
  expect(countPatchLineNumberDigits(['@@ -1 +1 @@\n-a\n+b', patch, undefined])).toBe(digits);
});

/** Creates the diff of a file in which all lines are new. */
const fileOf = (name: string, lines: readonly string[]): WorkingTreeDiffFile => {
  const patch = lines.map((line) => `+${line}\n`).join('');
  const text = `diff --git a/${name} b/${name}\n@@ -0,0 +1,${lines.length} @@\n${patch}`;
  const [file] = runWithoutPausing(parseWorkingTreeDiff(text, [])).files;
  if (!file) throw new Error('No file was read.');
  return file;
};
const numbered = (count: number) => Array.from({ length: count }, (_, line) => `line ${line}`);
const none = new Set<string>();

it('reads the text of a long file in steps, and finds each line in it', () => {
  // The file is long enough that reading has to pause at least once, which the first `next()`
  // checks. Places are looked up by the line object, not by its text.
  const { hunks } = fileOf('long.ts', numbered(12_000));
  const steps = [...hunks.flatMap(({ lines }) => lines)].filter((_, index) => index % 499 === 0);
  const reading = readFileTexts(hunks, true);
  let read = reading.next();
  expect(read.done).toBe(false);
  while (!read.done) read = reading.next();
  const { after, places, widths } = read.value;
  const found = steps.map((line) => after.slice(places.get(line)?.from, places.get(line)?.to));
  expect(found).toEqual(steps.map(({ text }) => text));
  expect(widths).toEqual({ before: 0, after: 'line 11999'.length });
});

describe('the layout of a long diff', () => {
  const files = [fileOf('a', numbered(500)), fileOf('b', numbered(10)), fileOf('c', numbered(500))];
  const before = layoutCards(files, 'unified', none);
  const [a, b, c] = before.cards;
  // Leaves out the header, so this is the scroll position at which the row starts 36 pixels below
  // the top of the visible area.
  const topOfRow = (card = a, row = 0) => (card?.top ?? 0) + row * 24;

  it('contains only the visible files and rows', () => {
    expect(before.height).toBe(3 * (36 + 12) + 1013 * 24);
    expect(getVisibleCardRange(before, { top: 0, height: 600 })).toEqual([0, 2]);
    // Only `b` is visible here, being 11 * 24 + 48 = 312 pixels high, but the range also takes in
    // a neighbour on each side. Its end is exclusive.
    expect(getVisibleCardRange(before, { top: topOfRow(b), height: 100 })).toEqual([0, 3]);
    expect(getVisibleCardRange(layoutCards([], 'unified', none), { top: 0, height: 9 })).toEqual([
      0, 0,
    ]);
    // Rows 10 to 19 are visible, and the range is widened to 8 and 24, both multiples of 8. If the
    // window lies beyond the rows, the range is empty.
    expect(getVisibleRowRange({ top: 240, height: 240 }, 0, 501)).toEqual([8, 24]);
    expect(getVisibleRowRange({ top: 9000, height: 240 }, 0, 100)).toEqual([100, 100]);
    expect(getVisibleRowRange({ top: 0, height: 240 }, 9000, 100)).toEqual([0, 0]);
  });

  it('keeps the top line in place when files change', () => {
    const top = topOfRow(c, 200) + 5;
    const movesBy = (changed: readonly WorkingTreeDiffFile[], collapsed = none) =>
      getScrollTopAfterChange(before, layoutCards(changed, 'unified', collapsed), top) - top;
    const [first, second, third] = files as [
      WorkingTreeDiffFile,
      WorkingTreeDiffFile,
      WorkingTreeDiffFile,
    ];
    expect(movesBy(files)).toBe(0);
    expect(movesBy([fileOf('a', ['new', ...numbered(500)]), second, third])).toBe(24);
    expect(movesBy([first, second, fileOf('c', [...numbered(500), 'new'])])).toBe(0);
    const grown = numbered(500).toSpliced(20, 0, ...Array(100).fill('new'));
    expect(movesBy([first, second, fileOf('c', grown)])).toBe(2400);
    // Collapsing `a` removes its 501 rows and the 12 pixels that only an expanded card has.
    expect(movesBy(files, new Set(['a']))).toBe(-(501 * 24 + 12));
    expect(movesBy(files, new Set(['c']))).toBe(-(200 * 24 + 5));
    expect(movesBy([first, second])).toBeLessThan(0);
    expect(
      getScrollTopAfterChange(before, layoutCards([third], 'unified', none), topOfRow(b, 3)),
    ).toBe(0);
    // At the very top, the position stays 0 instead of following `a` to its new place at the end.
    expect(
      getScrollTopAfterChange(before, layoutCards(files.toReversed(), 'unified', none), 0),
    ).toBe(0);
  });

  it('keeps the top line in place when the user switches between the unified and the split view', () => {
    const lines = Array.from({ length: 200 }, (_, line) => `-old ${line}\n+new ${line}`);
    const text = `diff --git a/x b/x\n@@ -1,200 +1,200 @@\n${lines.join('\n')}\n`;
    const diff = runWithoutPausing(parseWorkingTreeDiff(text, []));
    const [unified, split] = (['unified', 'split'] as const).map((viewMode) =>
      layoutCards(diff.files, viewMode, none),
    );
    if (!unified || !split) throw new Error('No layout.');
    // Unified row 201 is `old 100`, after the hunk header and 100 pairs of lines. The split view
    // needs one row per pair, which makes it row 101.
    expect(getScrollTopAfterChange(unified, split, 24 * 201)).toBe(24 * 101);
    expect(getScrollTopAfterChange(split, unified, 24 * 101)).toBe(24 * 201);
  });
});

it('returns the selected text, even if its rows are not rendered', () => {
  const [rows = []] = buildDiffColumns(parseHunks('@@ -1,3 +1 @@\n-one\n-two\n+three'), 'split');
  const end = (row: number, offset: number) => ({ row, offset });
  expect(getSelectedText(rows, [end(1, 1), end(2, 2)])).toBe('ne\ntw');
  expect(getSelectedText(rows, [end(2, 1), end(2, 2)])).toBe('w');
  const [, after = []] = buildDiffColumns(parseHunks('@@ -1,3 +1 @@\n-one\n-two\n+three'), 'split');
  // Row 2 is a gap in this column. It is skipped, so no line break follows "three".
  expect(getSelectedText(after, [end(1, 0), end(2, 0)])).toBe('three');
});

it('searching a diff counts the matches in all files, and finds the position of the first match', () => {
  const files = [fileOf('a', ['One', 'two']), fileOf('b', ['Other', 'Line', 'two lines'])];
  const { count, first } = runWithoutPausing(findMatches(files, 'line'));
  expect(count).toBe(2);
  const topIn = (collapsed: string[]) =>
    first && getLineTop(layoutCards(files, 'unified', new Set(collapsed)), first);
  const [, card] = layoutCards(files, 'unified', new Set()).cards;
  // The search match is below the file header, the hunk header and one other line.
  expect(topIn([])).toBe((card?.top ?? 0) + HEADER_HEIGHT + 2 * ROW_HEIGHT);
  // The line of a collapsed file has no position of its own, so the top of the card is used.
  expect(topIn(['b'])).toBe(card?.top);
});
