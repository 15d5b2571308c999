/*
 * Checks the arithmetic on ranges of read lines, whose ends are inclusive: which lines are still
 * unread, and how known ranges move after an edit.
 */
import { describe, expect, it } from 'vitest';
import { adjustSeenLinesAfterEdit, findUnseenLines, type LineRange } from './seen-lines';

describe('the unread lines between 1 and 9', () => {
  it.each<[LineRange[], LineRange[]]>([
    [[], [[1, 9]]],
    [
      [
        [1, 2],
        [5, 7],
      ],
      [
        [3, 4],
        [8, 9],
      ],
    ],
    [[[1, 12]], []],
  ])('after reading %j are %j', (seen, missing) =>
    expect(findUnseenLines(seen, [1, 9])).toEqual(missing),
  );
});

describe('after lines 4 and 5 were replaced by three lines', () => {
  it.each<[LineRange[], LineRange[]]>([
    [[[1, 9]], [[1, 10]]],
    [[[1, 4]], [[1, 3]]],
    [[[6, 9]], [[7, 10]]],
    [[[4, 5]], [[4, 6]]],
  ])('the known lines change from %j to %j', (seen, now) =>
    expect(adjustSeenLinesAfterEdit(seen, [4, 5], 3)).toEqual(now),
  );
});
