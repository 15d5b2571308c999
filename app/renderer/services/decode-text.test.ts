import { expect, it } from 'vitest';
import { decodeText } from './decode-text';

const TEXT = 'Größe;شكرا\r\n';

it('reads the texts of editors that write UTF-16', () => {
  const marked = Buffer.from(`\ufeff${TEXT}`, 'utf16le');
  expect(decodeText(marked)).toBe(TEXT);
  expect(decodeText(Buffer.from(marked).swap16())).toBe(TEXT);
  expect(decodeText(Buffer.from(TEXT))).toBe(TEXT);
});
