/*
 * Checks which numbered lines `describeSimilarLines` suggests for a text that isn't in the file,
 * and when it adds the note about white space.
 */
import { expect, it } from 'vitest';
import { describeSimilarLines } from './similar-lines';

/**
 * The line "}" occurs twice, but is too short to count as a match, so the longer lines decide
 * which function is found.
 */
const text = [
  'function greet(name) {',
  "\tsay('Hello', name);",
  '}',
  '',
  'function leave(name) {',
  "\tsay('Good bye', name);",
  '}',
].join('\n');

it.each([
  [
    'different white space',
    "function leave(name) {\n    say('Good bye', name);\n}",
    /^5: function leave.*6: .*7: }\nOnly the whitespace differs: line 6 is "\\tsay.*, but you passed " {4}say/s,
  ],
  [
    'one different line',
    "function greet(name) {\n\tsay('Hi', name);\n}",
    /1: function greet\(name\) {\n2: \tsay\('Hello', name\);\n3: }$/,
  ],
  ['different words', "  say('Good bye, dear', name);", /^6: \tsay\('Good bye', name\);$/],
  ['no similar line', 'import { z } from "zod";', /^$/],
])('returns the most similar lines for a text with %s', (_, missing, expected) => {
  // Without the heading, `^` in a pattern refers to the first suggested line.
  expect(describeSimilarLines(text, missing).replace('The most similar lines are:\n', '')).toMatch(
    expected,
  );
});
