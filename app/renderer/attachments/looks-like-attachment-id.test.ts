/*
 * Checks which references count as IDs, with near misses for each form.
 */
import { expect, it } from 'vitest';
import { looksLikeAttachmentId } from './looks-like-attachment-id';

// `att_123` is one character too short, and 33 pairs make 66 hex digits, above the limit of 64.
it.each([
  [`att_${'0a'.repeat(16)}`, true],
  ['Attachment-12ab', true],
  ['att_123', false],
  ['att_notes.txt', false],
  ['0c7b1a52-5a0e-4d3c-9f61-3b8f2c9d7e10', true],
  ['0c7b1a52-5a0e-7d3c-9f61-3b8f2c9d7e10', false],
  ['ab'.repeat(12), true],
  ['ab'.repeat(33), false],
  ['notes.txt', false],
])('decides whether the reference %s is an ID: %s', (reference, expected) => {
  expect(looksLikeAttachmentId(reference)).toBe(expected);
});
