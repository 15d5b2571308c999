/*
 * Covers the round trip of a wireframe through `formatWireframe` and `parseWireframe`, the
 * rejection of other texts, and the IDs made from titles.
 */
import { expect, it } from 'vitest';
import {
  createWireframeId,
  formatWireframe,
  parseWireframe,
  type WireframeHeader,
} from './wireframe-file';

const header: WireframeHeader = {
  schema_version: 1,
  artifact_id: 'sign-in',
  title: 'Sign in --> <b>',
  summary_text: '',
  revision: 2,
  updated_at: '2026-01-01T00:00:00.000Z',
};

it('a wireframe can be read again even if its title contains the end of an HTML comment', () => {
  const text = formatWireframe(header, '<!doctype html>\n<p>Hello</p>');
  // The first `-->` must be the last three characters of the line, which proves that the one in
  // the title was escaped.
  expect(text.split('\n')[0]?.indexOf('-->')).toBe((text.split('\n')[0]?.length ?? 0) - 3);
  expect(parseWireframe(text)).toMatchObject({ header, html: '<!doctype html>\n<p>Hello</p>' });
});

// Only the second text reaches the schema, where `{}` lacks the required properties. The others
// already fail the header pattern.
it.each(['<p>plain</p>', '<!-- wireframe {} -->\n<p/>', '<!-- wireframe {"a": -->\n'])(
  'the text %j does not count as a wireframe',
  (text) => expect(parseWireframe(text)).toBeNull(),
);

it.each([
  ['Sign in / up', 'sign-in-up'],
  ['Käse und Öl', 'kase-und-ol'],
  ['設定', 'wireframe'],
])('a wireframe with the title %j gets the ID “%s”', (title, id) =>
  expect(createWireframeId(title)).toBe(id),
);
