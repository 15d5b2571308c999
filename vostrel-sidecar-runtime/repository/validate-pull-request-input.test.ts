/*
 * Tries `validateProductInput` on both sides of its limits. Rejected inputs all give the same
 * message, so only the row's name tells which rule was tested.
 */
import { expect, it } from 'vitest';
import { validateProductInput } from './validate-pull-request-input';

/**
 * The limit covers the whole JSON text, whose frame takes 11 bytes, which leaves 65,525 for the
 * body.
 */
const BODY_ROOM = 65_536 - JSON.stringify({ body: '' }).length;

// `constructor` must count as an unknown name, although plain objects inherit a member called
// that.
it.each<[string, object]>([
  ['a page of comments', { pr_number: 1, page: 2, limit: 200 }],
  ['branches in folders', { head: 'vostrel/new-shop', base: 'main', title: 'x'.repeat(255) }],
  ['a commit', { expected_head: 'a'.repeat(40) }],
  ['the longest text', { body: 'x'.repeat(BODY_ROOM) }],
  ['any other member', { body: undefined, state: 'open', constructor: 1 }],
])('validateProductInput accepts %s', (_name, input) => {
  expect(() => validateProductInput(input)).not.toThrow();
});

// An undefined limit is still an entry, so it is tested and fails.
it.each<[string, object]>([
  ...[0, -1, 1.5, '3', 2 ** 53, undefined].map((limit): [string, object] => [
    `${limit}`,
    { limit },
  ]),
  ['too many', { limit: 201 }],
  ...['-x', '', 'a b', 'a..b', 'a:b', 'a@{1}', 'a\\b', 'a\nb', undefined].map(
    (head): [string, object] => [`the branch ${JSON.stringify(head)}`, { head }],
  ),
  ['a blank title', { title: '  ' }],
  ['a long title', { title: 'x'.repeat(256) }],
  ['a commit in capitals', { expected_head: 'A'.repeat(40) }],
  ['a zero', { body: 'a\0b' }],
  ['half a character', { body: '\uD83D' }],
  ['one byte too many', { body: 'x'.repeat(BODY_ROOM + 1) }],
])('validateProductInput throws an error for %s', (_name, input) => {
  expect(() => validateProductInput(input)).toThrow('Invalid repository input.');
});
