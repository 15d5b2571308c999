/*
 * Checks that matches in a row's data are counted without Markdown marks and link targets,
 * regardless of case and surrounding spaces. A query of nothing but marks is still found, while a
 * blank one matches nothing.
 */
import { expect, it } from 'vitest';
import { createSampleRow } from '../../transcript/scrolling/page/sample-rows';
import { createMatchCounter } from './match-counter';

it.each([
  ['Keep **draft**s in a draft.', 'drafts', 1],
  ['Keep **draft**s in a draft.', ' DRAFT ', 2],
  ['See [the notes](http://host/draft).', 'notes', 1],
  ['See [the notes](http://host/draft).', 'draft', 0],
  ['`draft_queue`', 'draft_queue', 1],
  ['one\n\n  two', 'one two', 1],
  ['2 * 3', '*', 1],
  ['2 ** 3', '2 ** 3', 1],
  ['anything', '  ', 0],
])('counts in %j the matches of %j', (content, query, count) => {
  // The spread makes a new object for each case, so the counter, which caches the text by row
  // object, can't return the text of an earlier case.
  expect(createMatchCounter(query)({ ...createSampleRow(0), content } as never)).toBe(count);
});
