/*
 * Checks when the MIME type overrides the extension and when it is only a fallback.
 */
import { expect, it } from 'vitest';
import { previewKindFor } from './preview-kind';

// "report.md" stays unknown, because its verified type is final. "application/octet-stream" is
// ignored even if verified, so "data.json" is recognized by its name.
it.each([
  ['.env', undefined, false, 'unknown'],
  ['report.bin', 'application/pdf', true, 'pdf'],
  ['report.md', 'application/zip', true, 'unknown'],
  ['data.json', 'application/octet-stream', true, 'code'],
  ['logo.SVG', 'text/plain', false, 'image'],
  ['README', 'Text/Markdown; charset=utf-8', false, 'markdown'],
  ['notes.', 'text/x-unheard-of', false, 'text'],
  ['folder.d/file', null, false, 'unknown'],
])(
  'previews the file %s with the MIME type %s (type verified: %s) as %s',
  (filename, mimeType, mimeTypeIsVerified, kind) => {
    expect(previewKindFor({ filename, mimeType, mimeTypeIsVerified })).toBe(kind);
  },
);
