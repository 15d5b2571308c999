/*
 * Checks that context items survive being serialized for a prompt and parsed again, and that
 * unusable payloads are left out. The fixtures are a quoted passage and an annotation in the
 * composer's form, and an answer in the serialized form with snake-case keys. The last cases cover
 * the one-line preview.
 */
import { describe, expect, it } from 'vitest';
import type { BrowserAnnotationPill, SelectedTextPill } from './context-pill';
import { parseContextPills } from './parse-context-pills';
import { makePillPreview } from './pill-preview';
import { serializeContextPill } from './serialize-context-pill';

const quote: SelectedTextPill = {
  kind: 'selected_text',
  id: 'p1',
  createdAt: 0,
  text: 'The passage',
  preview: 'The passage',
  sourceMessageId: 'm1',
  originalCharCount: 11,
  truncated: false,
  comment: '',
  sourceBlockId: 'b1',
  sourceKind: 'assistant_markdown',
};
const mark: BrowserAnnotationPill = {
  kind: 'browser_annotation',
  id: 'p2',
  createdAt: 0,
  comment: 'Too small',
  annotationId: 'a1',
  source: { workspaceId: 'w', tabId: 't', documentId: 'd' },
  page: { url: 'http://localhost:3000/', title: null, viewport: { width: 800, height: 600 } },
  target: {
    kind: 'region',
    id: 'r',
    rect: { x: 1, y: 2, width: 3, height: 4 },
    documentRect: { x: 1, y: 2, width: 3, height: 4 },
  },
};
/**
 * The empty and the numeric block ID are there to be filtered out; only `b1` is valid.
 */
const response = {
  kind: 'assistant_response',
  text: 'All of it',
  source_message_id: 'm1',
  source_block_ids: ['b1', '', 4],
  action: 'review',
};

describe('quotes and annotations attached to a prompt', () => {
  it.each<[string, Partial<SelectedTextPill>, Partial<SelectedTextPill>]>([
    ['a passage without a comment', {}, {}],
    ['a passage with a comment', { comment: 'Why is this' }, { comment: 'Why is this' }],
    [
      'a comment with line breaks from another system',
      { comment: 'a\r\nb\rc' },
      { comment: 'a\nb\nc' },
    ],
    [
      'a shortened passage',
      { comment: 'Why', originalCharCount: 90, truncated: true },
      { comment: 'Why', originalCharCount: 90, truncated: true },
    ],
  ])('are the same after they were sent and parsed: %s', (_name, facts, expected) => {
    const [read] = parseContextPills([serializeContextPill({ ...quote, ...facts })]) ?? [];
    // The creation time may differ after parsing, so any number is accepted.
    expect(read).toEqual({ ...quote, ...expected, createdAt: expect.any(Number) });
  });

  // The header must state the comment's exact length, at most 2000, without leading zeros.
  // Otherwise the whole text stays the passage.
  it.each([
    'User-authored comment (2001 characters):\nx\n\nSelected text:\ny',
    'User-authored comment (2 characters):\nx\n\nSelected text:\ny',
    'User-authored comment (01 characters):\nx\n\nSelected text:\ny',
  ])('do not extract a comment from a text with an invalid header', (text) => {
    const payload = { ...serializeContextPill(quote), text };
    expect(parseContextPills([payload])).toMatchObject([{ text, comment: '' }]);
  });

  it('are ignored if their data is invalid', () => {
    const { source_block_ids, ...rest } = response;
    // An answer needs text, a known action and at least one non-empty block ID, so only the last
    // payload is kept.
    const pills = parseContextPills([
      'text',
      { ...response, text: ' ' },
      { ...response, action: 'other' },
      { ...rest, source_block_ids: [''] },
      { ...response, kind: 'other' },
      response,
    ]);
    // The 5 is the payload's index in the list, counted with the ignored ones. Without a stated
    // original length, the 9 characters of the text count.
    expect(pills).toMatchObject([
      { id: 'projection-assistant_response-m1-5', sourceBlockIds: ['b1'], originalCharCount: 9 },
    ]);
    expect(parseContextPills([{}])).toBeNull();
    expect(parseContextPills(undefined)).toBeNull();
  });

  it('exclude a web page annotation with an invalid page URL or position', () => {
    const payload = serializeContextPill(mark);
    const page = { ...mark.page, url: 'file:///etc/passwd' };
    const untitled = { ...payload, page: { ...mark.page, title: undefined } };
    // Starts within the 800 pixels of the viewport's width but ends at 808.
    const beside = {
      ...payload,
      target: { ...mark.target, rect: { x: 799, y: 0, width: 9, height: 9 } },
    };
    const payloads = [payload, serializeContextPill({ ...mark, page }), untitled, beside];
    expect(parseContextPills(payloads)).toEqual([{ ...mark, createdAt: expect.any(Number) }]);
  });
});

// A preview has at most 140 characters with its ellipsis. In the third case the cut falls after
// the space, which is dropped, leaving 138 characters and the ellipsis.
it.each([
  ['  a \n\n b  ', 'a b'],
  ['x'.repeat(200), `${'x'.repeat(139)}…`],
  [`${'x'.repeat(138)} ${'y'.repeat(9)}`, `${'x'.repeat(138)}…`],
])('makePillPreview shortens a text to one line', (text, preview) => {
  expect(makePillPreview(text)).toBe(preview);
});
