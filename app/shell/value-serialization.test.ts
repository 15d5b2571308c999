/*
 * Checks that values survive the split into JSON and separate bytes, and that paths leading
 * outside the value are refused.
 */
import { expect, it } from 'vitest';
import {
  copyAsIfSentToProcess,
  packValueIntoJsonAndBytes,
  unpackValue,
} from './value-serialization';

// The long text has 400,001 characters, above the limit of 262,144, so it travels as bytes and
// must keep its byte order mark. The 300,000 half characters stay in the JSON, because UTF-8 can't
// represent them.
it.each([
  ['plain records', { a: [1, 'two', null, true], b: { c: '' } }],
  ['nothing at all', undefined],
  ['missing arguments', ['first', undefined, 'third']],
  ['bytes alone', new Uint8Array([1, 2, 3])],
  ['long texts', [{ diff: `\ufeff${'é\n'.repeat(200_000)}`, bytes: new Uint8Array([1]) }]],
  ['a long text with half a character', '\ud800'.repeat(300_000)],
  ['bytes deep inside', [{ files: [{ name: 'a', content: new Uint8Array([0, 255]) }] }, 5]],
])('returns an equal value after packing and unpacking %s', (_name, value) => {
  expect(copyAsIfSentToProcess(value)).toEqual(value);
});

it('packValueIntoJsonAndBytes does not modify the given value', () => {
  const value = { content: new Uint8Array([7]) };
  const { packed } = packValueIntoJsonAndBytes(value);
  expect(packed.value).toEqual({ content: null });
  expect(value.content).toEqual(new Uint8Array([7]));
});

// Each case has one path for one byte array, so the count matches and the path lookup itself must
// throw.
it.each([
  ['a prototype', { value: {}, bytes: [['__proto__', 'polluted']] }],
  ['a missing element', { value: [], bytes: [[3]] }],
])(
  'unpackValue throws a TypeError if a message tries to store binary data in %s',
  (_name, packed) => {
    expect(() => unpackValue(packed, [new Uint8Array()])).toThrow(TypeError);
    expect({}).not.toHaveProperty('polluted');
  },
);
