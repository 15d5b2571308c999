/*
 * Checks which strings are extracted from secret files of several formats, including their order.
 */
import { expect, it } from 'vitest';
import { parseSecretValues } from './secret-values';

// In the last row `k` comes first, because the values parsed from the whole text precede the
// separate lines.
it.each([
  ['.env', 'A=1 # one\nexport KEY="two\nlines"\nB=`x`', ['1', 'two', 'lines', 'x']],
  ['key.pem', '-----BEGIN-----\nMIIE\n', ['-----BEGIN-----', 'MIIE']],
  ['credentials.json', '  "secret": "a\\nb",', ['"secret": "a\\nb",', 'a', 'b']],
  ['.npmrc', '//npm.example/:_authToken=t', ['//npm.example/:_authToken=t', '_authToken=t', 't']],
  ['credentials', '[default]\r\nkey = k', ['k', '[default]', 'key = k']],
])('parseSecretValues returns all values in the file %s', (name, text, values) => {
  // Empty lines yield empty strings, which are dropped before the comparison.
  expect(parseSecretValues(name, text).filter(Boolean)).toEqual(values);
});
