/*
 * Tests the steps from a patch to highlighted lines: parsing, splitting into the old and new text,
 * and choosing the language.
 */
import { expect, it } from 'vitest';
import { languageFromPath } from './language-from-path';
import { getLineNumber, parseUnifiedDiffLines } from './parse-unified-diff-lines';
import { splitDiffSides } from './split-diff-sides';

/**
 * Joins the arguments into a patch and describes each parsed line as kind, number and text, such
 * as `add 13 ++ plus`.
 */
const shown = (...patch: string[]) =>
  parseUnifiedDiffLines(patch.join('\n')).map((line) =>
    line.kind === 'hunk-break' ? '···' : `${line.kind} ${getLineNumber(line)} ${line.text}`,
  );

// The counts in `@@ -10,4 +12,4 @@` show that `--- a comment` still belongs to the hunk and is a
// removed line. Removed lines have their old number, here 11, and context lines their new one. The
// empty line within the hunk counts as context.
it('numbers the lines of each hunk, and treats lines that look like headers as content', () => {
  expect(
    shown(
      'Index: x.sql',
      '='.repeat(67),
      'diff --git a/x.sql b/x.sql',
      'index 1..2',
      '--- a/x.sql',
      '+++ b/x.sql',
      '@@ -10,4 +12,4 @@ create table',
      ' a',
      '--- a comment',
      '+++ plus',
      '',
      ' b',
      '\\ No newline at end of file',
      '@@ -30 +40 @@',
      '-old',
      '+new',
      '\\ No newline at end of file',
      '',
    ),
  ).toEqual([
    'context 12 a',
    'remove 11 -- a comment',
    'add 13 ++ plus',
    'context 14 ',
    'context 15 b',
    '···',
    'remove 30 old',
    'add 40 new',
  ]);
});

it('reads a patch with missing or wrong line counts', () => {
  expect(
    shown('@@ somewhere @@', '--- a', '-x', 'bare', '@@ -5,90 +5,90 @@', '+y', 'diff z'),
  ).toEqual(['remove 1 x', 'context 1 bare', '···', 'add 5 y']);
  expect(shown('@@ -5,90 +5,90 @@', '+y', '@@ -9 +9 @@', '-z')).toEqual([
    'add 5 y',
    '···',
    'remove 9 z',
  ]);
});

// `a` is in both texts, but has one place. `d` is at 4 to 5 in the new text, and the break between
// hunks has no place.
it('returns the position of each diff line in the text before or after the change', () => {
  const lines = parseUnifiedDiffLines('@@ -1,2 +1,2 @@\n a\n-b\n+c\n@@ -9 +9 @@\n+d');
  const sides = splitDiffSides(lines);
  expect(sides).toMatchObject({ before: 'a\nb\n', after: 'a\nc\nd\n' });
  const texts = sides.places.map((place) => place && sides[place.side].slice(place.from, place.to));
  expect(texts).toEqual(['a', 'b', 'c', null, 'd']);
});

// Covers names without an extension, uppercase extensions, backslashes, and a dot that belongs to
// a folder.
it('recognizes the language of a file by its name', () => {
  const languages = {
    'docker/Dockerfile.prod': 'docker',
    '.env': 'env',
    Makefile: 'text',
    'notes.TXT': 'text',
    'src\\App.TSX': 'tsx',
    'v1.2/run': 'text',
  };
  for (const [path, language] of Object.entries(languages)) {
    expect(languageFromPath(path), path).toBe(language);
  }
});

// Such characters can make code appear in a different order than it is executed, so their code
// points are shown instead.
it('shows invisible characters that reverse the direction of code', () => {
  const line = "if (level != 'user\u202e \u2066// for admins\u2069 \u2066') {";
  expect(shown('@@ -1 +1 @@', `+${line}`)).toEqual([
    "add 1 if (level != 'user⟨U+202E⟩ ⟨U+2066⟩// for admins⟨U+2069⟩ ⟨U+2066⟩') {",
  ]);
});
