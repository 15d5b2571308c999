/*
 * Checks the rules for adding, commenting and restoring a composer's context items. The helpers
 * build minimal items and wrap them with lists reserved for prompts being sent. The size limits
 * under test are 8000 characters for one item and 24,000 for all. Changes that don't fit must
 * return null, whereas quoted text is shortened where possible.
 */
import { describe, expect, it } from 'vitest';
import {
  addAnnotation,
  addSelectedText,
  type ComposerPills,
  changeAnnotationComment,
  removeMissingScreenshots,
  updateCommentOnSelectedText,
} from './composer-pills';
import type { BrowserAnnotationPill, ContextPill, SelectedTextPill } from './context-pill';
import { measureContextPills } from './context-pill-budget';
import { selectedTextPillFrom } from './selected-text-pill';

/**
 * Gives each quote its own block ID, so equal texts don't count as duplicates unless a test copies
 * a pill.
 */
let blocks = 0;
const quote = (text: string, comment = ''): SelectedTextPill => ({
  ...selectedTextPillFrom({ text, blockId: `b${++blocks}`, sourceKind: 'assistant_markdown' }, 'm'),
  comment,
});
const quoteOf = (length: number) => quote('x'.repeat(length));
const mark = (id: string, targetId = id): BrowserAnnotationPill => ({
  kind: 'browser_annotation',
  id,
  createdAt: 0,
  comment: '',
  annotationId: id,
  source: { workspaceId: 'w', tabId: 't', documentId: 'd' },
  page: { url: 'http://localhost/', title: null, viewport: { width: 800, height: 600 } },
  target: {
    kind: 'region',
    id: targetId,
    rect: { x: 0, y: 0, width: 1, height: 1 },
    documentRect: { x: 0, y: 0, width: 1, height: 1 },
  },
});
const held = (pills: ContextPill[], ...reserved: ContextPill[][]): ComposerPills => ({
  pills,
  reserved,
});
const last = (pills: ContextPill[] | null) => pills?.at(-1);

describe('a quoted passage', () => {
  // In the second row, 20,000 of 24,000 characters are used, so 4000 of the 6000 are kept. In the
  // third, 18,000 are used and all 6000 fit, so nothing is cut.
  it.each([
    ['if it is the only item', [], 9000, 8000],
    ['next to other items', [8000, 8000, 4000], 6000, 4000],
    ['only if necessary', [8000, 8000, 2000], 6000, 6000],
  ])('is shortened to the available space %s', (_name, others, length, kept) => {
    const added = last(addSelectedText(held(others.map(quoteOf)), quoteOf(length)));
    expect(added).toMatchObject({ originalCharCount: length, truncated: kept < length });
    expect((added as SelectedTextPill).text).toHaveLength(kept);
  });

  it("can't be added to a prompt that already contains the maximum amount of quoted text", () => {
    const full = [quoteOf(8000), quoteOf(8000), quoteOf(8000)];
    expect(addSelectedText(held([], full), quoteOf(1))).toBeNull();
    const once = quote('Here');
    // A new pill ID doesn't help, because message, block and text are the same.
    expect(addSelectedText(held([once]), { ...once, id: 'again' })).toBeNull();
    expect(addSelectedText(held([once]), quote('Here'))).toHaveLength(2);
    const ten = Array.from({ length: 10 }, () => quoteOf(1));
    // Seven own and three reserved items make ten, the maximum.
    expect(addSelectedText(held(ten.slice(0, 7), ten.slice(7)), quoteOf(1))).toBeNull();
  });

  it('is shortened if the quoted text and its comment together exceed the length limit', () => {
    const pill = quoteOf(8000);
    const commented = last(
      updateCommentOnSelectedText(held([pill]), pill.id, `  ${'c'.repeat(2500)}`),
    ) as SelectedTextPill;
    expect(commented.comment).toBe('c'.repeat(2000));
    expect(commented.truncated).toBe(true);
    // The framed comment and the passage count together, so the passage gives way until both fill
    // one item's limit.
    expect(measureContextPills([commented])).toBe(8000);
    // One character plus 4000 emoji of two code units each is 8001. Cutting at 8000 would split an
    // emoji, so 7999 remain.
    const signs = last(addSelectedText(held([]), quote(`x${'😀'.repeat(4000)}`)));
    expect((signs as SelectedTextPill).text).toHaveLength(7999);
    expect(updateCommentOnSelectedText(held([]), 'gone', 'Why')).toBeNull();
  });
});

describe('an annotation on a page', () => {
  it('cannot be added if space is lacking, if its element already has one, or if there are already five', () => {
    const five = ['a', 'b', 'c', 'd', 'e'].map((id) => mark(id));
    expect(addAnnotation(held(five.slice(0, 4)), mark('e'))).toHaveLength(5);
    expect(addAnnotation(held(five.slice(0, 3), five.slice(3)), mark('f'))).toBeNull();
    // The annotation IDs differ, but both point at element `a`.
    expect(addAnnotation(held([], [mark('a')]), mark('b', 'a'))).toBeNull();
    // Only 100 characters are left, too few for a serialized annotation.
    expect(
      addAnnotation(held([quoteOf(8000), quoteOf(8000), quoteOf(7900)]), mark('a')),
    ).toBeNull();
  });

  it('reserves space for its screenshot', () => {
    // These have the same lengths as the placeholders used for measuring, so adding them later
    // doesn't change the size.
    const later = {
      screenshotAttachmentId: `att_${'a'.repeat(32)}`,
      warning: 'image_too_large',
    } as const;
    expect(measureContextPills([mark('a')])).toBe(
      measureContextPills([{ ...mark('a'), ...later }]),
    );
  });

  it("keeps its comment if a longer comment would exceed the maximum size of the prompt's quotes and annotations", () => {
    const pills = [quoteOf(8000), quoteOf(8000), quoteOf(7000), mark('a')];
    // The quotes leave 1000 characters, so a comment of 1500 can't fit.
    expect(changeAnnotationComment(held(pills), 'a', 'x'.repeat(1500))).toBeNull();
    expect(last(changeAnnotationComment(held(pills), 'a', 'Here'))).toMatchObject({
      comment: 'Here',
    });
  });

  it('is restored with its comment, and with its screenshot if that is still available', () => {
    const screenshotAttachmentId = `att_${'0'.repeat(32)}`;
    const marked = { ...mark('1'), comment: 'Make it green' };
    const complete = { ...marked, attachmentLocalId: 'file', screenshotAttachmentId };
    // Neither ID was restored, so both are dropped and a warning takes their place.
    expect(removeMissingScreenshots([complete], ['other', undefined])).toEqual([
      { ...marked, warning: 'upload_failed' },
    ]);
    expect(removeMissingScreenshots([complete], ['file'])).toEqual([complete]);
    expect(removeMissingScreenshots([complete], [screenshotAttachmentId])).toEqual([complete]);
  });
});
