/*
 * Checks the pure functions that decide whether and how a file is previewed: size and complexity
 * limits, error classification, the MIME type of images, and image layout. The inputs sit right at
 * or just past each text limit, so a comparison that is off by one fails here.
 */
import { expect, it } from 'vitest';
import { classifyPreviewError, isFileMissingError } from '../../transcript/files/preview-error';
import { imageMimeType } from './image-mime-type';
import { calculateImageLayout } from './image-preview';
import { findTextPreviewProblem, markdownPreviewLimit } from './preview-limits';

// Line breaks are counted, not lines: 4,999 breaks make 5,000 lines and pass, while 5,000 breaks
// make 5,001 and fail. Each "\r\n" must count once, or the third case would reach 9,998.
it.each<[string, string, string | null]>([
  ['allows 128 KB of text', 'a'.repeat(131_072), null],
  ['rejects more than 128 KB of text', 'a'.repeat(131_073), 'too large'],
  ['allows 5,000 lines', '\r\n'.repeat(4999), null],
  ['rejects 5,001 lines', '\r'.repeat(5000), 'too complex'],
  ['allows 10,000 markup characters', '*'.repeat(10_000), null],
  ['rejects 10,001 markup characters', '*'.repeat(10_001), 'too complex'],
])('limits the size of a Markdown preview: %s', (_, text, word) => {
  const refusal = markdownPreviewLimit(text);
  if (word) expect(refusal).toContain(word);
  else expect(refusal).toBeNull();
});

// `subarray(1)` leaves 1,048,576 bytes, exactly the limit. The last case has a zero byte, which
// marks it as binary and gives the empty message, not null.
it('a file that is larger than 1 MB or binary isn’t shown as text', () => {
  const bytes = new Uint8Array(1_048_577).fill(65);
  expect(findTextPreviewProblem('text', bytes.subarray(1))).toBeNull();
  expect(findTextPreviewProblem('text', bytes)).toContain('This text file');
  expect(findTextPreviewProblem('code', new Uint8Array([80, 75, 0, 1]))).toBe('');
});

// An explicit `retryable` beats the text, so "EBUSY" with false isn't retried. Codes match in
// either case but only as whole words, hence "ETIMEDOUTS" fails.
it.each<[unknown, boolean, boolean]>([
  [Object.assign(new Error('x'), { retryable: true }), true, false],
  [Object.assign(new Error('EBUSY'), { retryable: false }), false, false],
  [new Error('read failed: ebusy'), true, false],
  [Object.assign(new Error('x'), { code: 'ENOENT' }), false, true],
  [Object.assign(new Error('Gone.'), { code: 'NOT_FOUND' }), false, true],
  ['ETIMEDOUTS', false, false],
])(
  'classifies the error "%s" as retryable: %s, missing file: %s',
  (error, isRetryable, isMissing) => {
    expect(classifyPreviewError(error).retryable).toBe(isRetryable);
    expect(isFileMissingError(error)).toBe(isMissing);
    expect(classifyPreviewError(error).message === 'This file doesn’t exist.').toBe(isMissing);
  },
);

// A trusted type decides even against the extension. An untrusted one counts only when the name
// has no extension, as with "a".
it.each<[string, string | undefined, boolean, string]>([
  ['a.png', 'IMAGE/PNG; name=logo', true, 'image/png'],
  ['a.png', 'text/html', true, 'application/octet-stream'],
  ['logo.SVG', undefined, false, 'image/svg+xml'],
  ['a.jpg', 'text/html', false, 'image/jpeg'],
  ['a.html', 'text/html', false, 'application/octet-stream'],
  ['a', 'image/webp', false, 'image/webp'],
])(
  'shows the file %s with the recorded type %s (trusted: %s) as %s',
  (name, type, isTrusted, drawn) => expect(imageMimeType(name, type, isTrusted)).toBe(drawn),
);

// At zoom 1, an 800 × 400 image becomes 400 wide in the 432 wide viewport. Zoom 2 doubles the
// stage's width to 864, but its height stays 632 because the image still fits.
it('the image preview shrinks a large image to fit, but doesn’t enlarge a small one', () => {
  const viewport = { width: 432, height: 632 };
  const at = (width: number, zoom: number) =>
    calculateImageLayout(viewport, { width, height: width / 2 }, zoom);
  expect(at(800, 1)).toEqual({ image: { width: 400, height: 200 }, stage: viewport });
  expect(at(100, 1).image).toEqual({ width: 100, height: 50 });
  expect(at(800, 2).stage).toEqual({ width: 864, height: 632 });
});
