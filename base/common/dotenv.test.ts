/*
 * Checks that a value written to an environment file is read back unchanged, and that a merge
 * alters only the requested variables. Most values are read twice, by `parseDotenv` and by the
 * `parseEnv` of Node.js, so a mistake that the writer and its own parser share still shows. The
 * cases are plain strings and share no state.
 */
import { parseEnv } from 'node:util';
import { describe, expect, it } from 'vitest';
import { escapeDotenvValue, mergeDotenv, parseDotenv } from './dotenv';

const merge = (text: string, values: Record<string, string>) =>
  mergeDotenv(text, new Map(Object.entries(values)));

describe('mergeDotenv', () => {
  // In the case with several lines, `A=no` is text inside the quoted value of K. The three lines
  // of K shrink to `K=k`, and only the later `A=1` becomes `A=2`.
  it.each<[string, string, Record<string, string>, string]>([
    ['an empty file', '', { A: '1' }, 'A=1\n'],
    ['nothing', '', {}, ''],
    ['the line ends of Windows', 'A=1\r\nB=2', { B: '3', C: 'x y' }, 'A=1\r\nB=3\r\nC="x y"\r\n'],
    ['how a line is written', '  export  A = old # why\n', { A: 'new' }, '  export  A = new\n'],
    ['earlier lines and comments', 'A=1\n#A=2\nA=3\n', { A: '$&' }, 'A=1\n#A=2\nA="$&"\n'],
    [
      'keys in several lines',
      'K="-----\nA=no\n-----" # key\nA=1\n',
      { K: 'k', A: '2' },
      'K=k\nA=2\n',
    ],
    ['a quote that never ends', 'K="it\nA=1\n', { K: 'k' }, 'K=k\nA=1\n'],
    ['names of every object', '', { constructor: '1' }, 'constructor=1\n'],
  ])('changes only the given variables, and handles %s', (_, text, values, merged) => {
    expect(merge(text, values)).toBe(merged);
  });
});

it.each(['', 'plain/1.2:@+-', 'x y', '#a', 'a"b', 'a\\b', "it's", '$HOME', 'é=', ' a '])(
  'escapeDotenvValue writes %j so that parseDotenv and Node.js read the same value',
  (value) => {
    const text = `A=${escapeDotenvValue(value)}\n`;
    expect(parseDotenv(text).get('A')).toBe(value);
    expect(parseEnv(text).A).toBe(value);
  },
);

it('parseDotenv reads the escaped form of values with mixed quotes or control characters', () => {
  for (const value of ['\'"\\', 'a\r\n"b"\t', '\u0001']) {
    expect(parseDotenv(`A=${escapeDotenvValue(value)}`).get('A')).toBe(value);
  }
});

it('parseDotenv reads all common ways to write a variable, and skips other lines', () => {
  // E keeps its `#` because no space precedes it. F keeps its quotes because text follows them.
  const text = 'export A = one # two\nB=\'a # b\'\nC=`x`\nD="a\\nb"\nE=a#b\nF="x" y\nnot one\nG=\n';
  expect(Object.fromEntries(parseDotenv(text))).toEqual({
    A: 'one',
    B: 'a # b',
    C: 'x',
    D: 'a\nb',
    E: 'a#b',
    F: '"x" y',
    G: '',
  });
});
