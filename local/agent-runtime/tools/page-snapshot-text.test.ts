/*
 * Checks the text that a page snapshot becomes, from the heading with address and title down to
 * the note that the page was cut. The three elements differ in which optional fields they have, so
 * they also cover the schema's defaults.
 */
import { expect, it } from 'vitest';
import { formatPageSnapshot } from './page-snapshot-text';

/**
 * The line break and space inside the description have to become one space, or the element would
 * take up two lines.
 */
const link = { tag: 'a', description: 'Terms\n of use', locator_value: 'a' };
const field = {
  tag: 'input',
  description: 'you@example.com',
  labels: ['Mail '],
  locator_value: '#mail',
  attributes: { type: 'email', required: '', 'aria-invalid': 'true' },
};

it('formatPageSnapshot describes each element in a line that begins with the element’s locator', () => {
  const page = {
    url: 'http://localhost/',
    title: 'Shop',
    visible_text: 'Mail\nTerms of use',
    truncated: true,
    elements: [
      field,
      { ...link, index: 4, row: 'Tea ' },
      {
        tag: 'button',
        enabled: false,
        attributes: { 'aria-expanded': 'false' },
        locator_value: 'button',
      },
    ],
  };
  // Splitting at blank lines gives one item per paragraph, since no text in this page contains a
  // blank line itself.
  expect(formatPageSnapshot(JSON.stringify(page))?.split('\n\n')).toEqual([
    'http://localhost/ “Shop”',
    'Text:\nMail\nTerms of use',
    [
      'Elements (locator_value | description):',
      '#mail | input email “Mail” “you@example.com” required invalid',
      'a >> nth=4 | a “Terms of use” of “Tea”',
      'button | button closed disabled',
    ].join('\n'),
    expect.stringContaining('has more content'),
  ]);
  expect(formatPageSnapshot('')).toBeNull();
});
