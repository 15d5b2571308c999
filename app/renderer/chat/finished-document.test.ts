/*
 * Covers the conditions for a Markdown result: the extension matches in any case, a missing MIME
 * type is accepted, a different one is refused, and an attachment ID marks a file outside the
 * project.
 */
import { expect, it } from 'vitest';
import { findFinishedDocumentPath } from './finished-document';

it.each<[string, unknown, string | null]>([
  ['completed', { path: 'notes/README.MD' }, 'notes/README.MD'],
  ['completed', { path: 'a.md', mime_type: 'Text/Markdown' }, 'a.md'],
  ['completed', { path: 'a.md', mime_type: 'text/plain' }, null],
  ['completed', { path: 'a.md', attachment_id: 'x' }, null],
  ['completed', { path: 'a.markdown' }, null],
  ['completed', undefined, null],
  ['started', { path: 'a.md' }, null],
])('for the event "%s" with the artifact %j, returns %s', (eventName, final_artifact, shown) =>
  expect(findFinishedDocumentPath({ eventName, data: { final_artifact } })).toBe(shown),
);
