/*
 * Pins which variant wins when filename and MIME type disagree: the ordered rules come first, so
 * notes.txt stays a document despite its PDF type, while report becomes pdf.
 */
import { expect, it } from 'vitest';
import { attachmentFileKind } from './attachment-file-kind';

it.each([
  ['Slides.KEY', '', 'presentation'],
  ['clip.webm', 'audio/webm', 'video'],
  ['voice', 'AUDIO/ogg', 'audio'],
  ['notes.txt', 'application/pdf', 'document'],
  ['report', 'application/pdf', 'pdf'],
  ['photo.heic', 'image/heic', 'image'],
  ['logo.svg', '', 'image'],
  ['draft-queue.ts', 'text/plain', 'code'],
])('classifies the file %s with the MIME type %j as %s', (filename, mimeType, variant) => {
  expect(attachmentFileKind(filename, mimeType).variant).toBe(variant);
});
