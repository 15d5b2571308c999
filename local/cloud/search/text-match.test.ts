/*
 * Checks the search pattern and the snippet together: the cases turn typed words into a pattern,
 * cut a snippet from a message with it, and compare the highlighted parts or the place of the
 * match.
 */
import { describe, expect, it } from 'vitest';
import { createMessageSearchPattern, createSnippet } from './text-match';

describe('a search result’s snippet', () => {
  it('highlights exactly the matching text, ignoring case and Markdown formatting', () => {
    const marked = (text: string, words: string) => {
      const { snippet, highlights } = createSnippet(text, createMessageSearchPattern(words));
      // Splits the snippet into code points, because the highlights count these and an emoji takes
      // two UTF-16 units.
      const points = [...snippet];
      return highlights.map(({ start, end }) => points.slice(start, end).join(''));
    };
    expect(marked('😀😀 Straße und STRASSE', 'straße')).toEqual(['Straße']);
    expect(marked('İstanbul, then istanbul', 'istanbul')).toEqual(['istanbul']);
    // The match begins at 600 and the snippet at 560, so the ellipsis moves the highlight from 40
    // to 41.
    expect(marked(`${'x '.repeat(300)}a+b (c) ${'y '.repeat(300)}`, 'A+B (c)')).toEqual([
      'a+b (c)',
    ]);
    expect(marked('see `draft_queue` in **the\n- docs**', 'draft_queue in the')).toEqual([
      'draft_queue in the',
    ]);
    expect(marked('[the docs](<https://a.example/b>)', 'a.example')).toEqual(['a.example']);
    expect(createSnippet('plain', createMessageSearchPattern('missing'))).toEqual({
      snippet: 'plain',
      highlights: [],
    });
  });

  it('begins shortly before the match, so that the match is visible in a narrow list', () => {
    // The match begins at 100 and the snippet at 60, so with the ellipsis the match is at 41.
    const text = `${'word '.repeat(20)}match ${'word '.repeat(40)}`;
    const { snippet } = createSnippet(text, createMessageSearchPattern('match'));
    expect(snippet.indexOf('match')).toBeLessThan(50);
  });
});
