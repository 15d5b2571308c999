/*
 * Encodes one text three ways, swapping byte pairs for big-endian UTF-16, and expects the byte
 * order mark to vanish.
 */
import { expect, it } from 'vitest';
import { decodeText } from './decode-text';

const TEXT = 'Größe;شكرا\r\n';

it('decodeText decodes UTF-8, and UTF-16 with a byte order mark', () => {
  const marked = Buffer.from(`\ufeff${TEXT}`, 'utf16le');
  expect(decodeText(marked)).toBe(TEXT);
  expect(decodeText(Buffer.from(marked).swap16())).toBe(TEXT);
  expect(decodeText(Buffer.from(TEXT))).toBe(TEXT);
});
