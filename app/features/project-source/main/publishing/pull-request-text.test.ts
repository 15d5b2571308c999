/*
 * Runs drafts through the real drafting function with a stubbed generator, then feeds the marked
 * results into the update function. The marker at the end of each body carries the state from one
 * draft to the next, so the cases chain several updates.
 */
import { describe, expect, it, vi } from 'vitest';
import { draftPublicationPr, generatedPrTextUpdate } from './pull-request-text';

const evidence = { branch_diff_summary: '+a', latest_user_text: 'Add a shop' };
const write = (title: string, body: string) =>
  draftPublicationPr(evidence, async () => ({ title, body }));

describe("a later draft of a pull request's text", () => {
  it('replaces a text that the user has not changed', async () => {
    const [first, next] = [await write('A', 'first'), await write('B', 'next')];
    expect(generatedPrTextUpdate(first, next)).toEqual(next);
    expect(generatedPrTextUpdate(next, next)).toEqual({});
  });

  it('keeps the title or the description if the user has changed it', async () => {
    const [first, next] = [await write('A', 'first'), await write('B', 'next')];
    // Without a marker, nothing proves that either part was generated, so both stay.
    expect(generatedPrTextUpdate({ title: 'Mine', body: 'mine' }, next)).toEqual({});

    const own = generatedPrTextUpdate({ ...first, title: 'Mine' }, next);
    expect(own).toEqual({ body: expect.stringMatching(/^next\n\n<!-- .* title=- /) });
    // Even the original title “A” isn't replaced now: the marker holds “-”, which never equals a
    // SHA-256 hash.
    const later = { title: 'A', body: own.body ?? '' };
    expect(generatedPrTextUpdate(later, await write('C', 'last'))).not.toHaveProperty('title');

    // The edited text no longer matches its hash, but the title still does. The update therefore
    // keeps the text and rewrites only the title's hash in the marker, which lets the next draft
    // change “B” to “C”.
    const edited = { ...first, body: first.body.replace('first', 'first, and more') };
    const change = generatedPrTextUpdate(edited, next);
    expect(change).toEqual({ title: 'B', body: expect.stringMatching(/^first, and more\n/) });
    const again = { title: 'B', body: change.body ?? '' };
    expect(generatedPrTextUpdate(again, await write('C', 'last'))).toMatchObject({ title: 'C' });
  });
});

it("a pull request's title or description is drafted only if it is empty, and never without any changes", async () => {
  const generate = vi.fn(async () => ({ title: ' Drafted ', body: ' Why ' }));
  const draft = (supplied: object, about = evidence) =>
    draftPublicationPr(about, generate, supplied);
  expect(await draft({ title: 'Mine' })).toEqual({
    title: 'Mine',
    body: expect.stringMatching(/^Why\n\n<!-- vostrel-generated-pr:v1 title=- /),
  });
  await draft({ verificationSummary: 'tests pass' });
  expect(generate.mock.lastCall).toMatchObject([
    { latest_user_text: 'Add a shop\n\nObserved focused verification for this work: tests pass' },
  ]);
  // Clearing the calls lets the last assertion cover both remaining drafts.
  generate.mockClear();
  // Both parts are supplied, so nothing is generated, but `generatedText` still adds a marker. The
  // warning comes before it and is included in the hash.
  const written = { title: 'A', body: 'B', generatedText: true, verificationWarning: 'untested' };
  expect((await draft(written)).body).toMatch(/^B\n\nVerification warning: untested\n\n<!-- /);
  const nothing = { branch_diff_summary: ' ', latest_user_text: null as unknown as string };
  await expect(draft({}, nothing)).rejects.toThrow('No change evidence');
  expect(generate).not.toHaveBeenCalled();
});
