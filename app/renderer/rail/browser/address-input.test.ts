/*
 * Checks which address, search or empty string each kind of typed text becomes.
 */
import { expect, it } from 'vitest';
import { normalizeAddressInput } from './address-input';

it.each([
  ['  ', ''],
  [' 3000 ', 'http://localhost:3000'],
  ['localhost', 'http://localhost'],
  ['localhost:5173/notes', 'http://localhost:5173/notes'],
  ['shop.localhost', 'http://shop.localhost'],
  ['[::1]:3000', 'http://[::1]:3000'],
  ['example.com/a?b=c', 'https://example.com/a?b=c'],
  ['intranet:443', 'https://intranet:443'],
  ['http://intranet/a b', 'http://intranet/a b'],
  ['mailto:ada@example.com', 'mailto:ada@example.com'],
  ['javascript:alert(1)', 'javascript:alert(1)'],
  ['notes', 'https://www.google.com/search?q=notes'],
  ['ada:secret@example.com', 'https://www.google.com/search?q=ada%3Asecret%40example.com'],
  ['how to boil & eat.eggs', 'https://www.google.com/search?q=how%20to%20boil%20%26%20eat.eggs'],
])('turns the input "%s" into the address "%s"', (typed, address) => {
  expect(normalizeAddressInput(typed)).toBe(address);
});
