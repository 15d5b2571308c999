import { describe, expect, it } from 'vitest';
import { type Lines, linesAfterChange, linesBeside } from './seen-lines';

describe('the lines that nobody has seen', () => {
  it.each<[Lines[], Lines[]]>([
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
  ])('beside %j are %j', (seen, missing) => expect(linesBeside(seen, [1, 9])).toEqual(missing));
});

describe('after lines 4 and 5 have become three', () => {
  it.each<[Lines[], Lines[]]>([
    [[[1, 9]], [[1, 10]]],
    [[[1, 4]], [[1, 3]]],
    [[[6, 9]], [[7, 10]]],
    [[[4, 5]], [[4, 6]]],
  ])('%j are %j', (seen, now) => expect(linesAfterChange(seen, [4, 5], 3)).toEqual(now));
});
