import { expect, it } from 'vitest';
import { diffOf } from './changed-files';

const lines = (count: number, word: string) =>
  Array.from({ length: count }, (_, n) => `${word} ${n}\n`).join('');

it('tells what changed', () => {
  expect(diffOf('a.txt', 'one\ntwo\n', 'one\n2\nthree\n')).toMatchObject({
    path: 'a.txt',
    additions: 2,
    deletions: 1,
    patch: expect.stringContaining('@@ -1,2 +1,3 @@\n one\n-two\n+2\n+three\n'),
  });
});

it('keeps only the counts of a change that is too large', () => {
  const diff = diffOf('a.txt', lines(20_000, 'old'), lines(10_000, 'new'));
  expect(diff).toEqual({
    path: 'a.txt',
    additions: 10_000,
    deletions: 20_000,
    patch_omitted: true,
  });
});
