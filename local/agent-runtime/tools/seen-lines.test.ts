import { describe, expect, it } from 'vitest';
import { type LineRange, updateSeenLines, findUnseenLines } from './seen-lines';

describe('the lines that nobody has seen', () => {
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
  ])('beside %j are %j', (seen, missing) => expect(findUnseenLines(seen, [1, 9])).toEqual(missing));
});

describe('after lines 4 and 5 have become three', () => {
  it.each<[LineRange[], LineRange[]]>([
    [[[1, 9]], [[1, 10]]],
    [[[1, 4]], [[1, 3]]],
    [[[6, 9]], [[7, 10]]],
    [[[4, 5]], [[4, 6]]],
  ])('%j are %j', (seen, now) => expect(updateSeenLines(seen, [4, 5], 3)).toEqual(now));
});
