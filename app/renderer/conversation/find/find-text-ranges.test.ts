/*
 * Checks which pieces of small HTML samples `findTextRanges` returns, comparing each range by its
 * text. The samples cover matches across elements, white space, letter case and skipped elements.
 */
import { expect, it } from 'vitest';
import { findTextRanges } from './find-text-ranges';

it.each<[string, string, string[]]>([
  ['<p>One TWO</p><p>three</p>', ' two  three ', ['TWO', 'three']],
  ['<p>he<b>llo</b> hello</p>', 'Hello', ['hello', 'hello']],
  ['<p>one<br>two</p>', 'one two', ['onetwo']],
  ['<span>one</span><span>two</span>', 'one two', []],
  ['one \n\t two', 'one two', ['one \n\t two']],
  ['<div>aaa</div>', 'aa', ['aa']],
  ['<p>İstanbul, istanbul</p>', 'istanbul', ['istanbul']],
  ['<p>İİ next</p>', 'next', ['next']],
  ['<p>word</p><search class="chat-find-bar">word</search><style>word</style>', 'word', ['word']],
  ['<p>word</p>', '  ', []],
])('finds in %j the text %j', (html, query, expected) => {
  const root = document.createElement('div');
  root.innerHTML = html;
  const found = findTextRanges(root, query).map(String);
  // A range's text has no separator between paragraphs, so the match across two of them reads
  // "TWOthree".
  expect(found).toEqual(query.trim() === 'two  three' ? [expected.join('')] : expected);
});
