/*
 * Tests the validators of annotation messages and the functions that fit rectangles into a
 * viewport. Helpers build a valid message, and the table rows each change a part of it, so that a
 * rejection can be traced to this change. The validators signal rejected input with null instead
 * of an exception.
 */
import { describe, expect, it } from 'vitest';
import {
  validateGuestState,
  validateGuestSubmitMessage,
  validatePickBase,
} from './annotation-messages';
import { clipRectToViewport, paddedRectToViewport } from './annotation-rects';

/**
 * Takes the size before the position: `rect(10, 10, 0, 791)` is a square of 10 by 10 at y = 791.
 */
const rect = (width = 10, height = 10, x = 0, y = 0) => ({ x, y, width, height });
/**
 * `documentRect` may start at a negative x, unlike `rect`, which has to lie within the viewport.
 */
const region = (id = 'r', changes = {}) => ({
  kind: 'region',
  id,
  rect: rect(),
  documentRect: rect(10, 10, -5, 900),
  ...changes,
});
/**
 * Is rejected in a submission without the three texts that `named` adds.
 */
const element = { kind: 'element', id: 'e', rect: rect(), selector: '#a', tag: 'a' };
const named = { ...element, role: '', name: '', textPreview: '' };
const source = { workspaceId: 'w', tabId: 't', documentId: 'd' };
const marker = (id: string) => ({ source, target: region(id), comment: 'Why?' });

const validatePick = (changes = {}) =>
  validatePickBase({
    workspaceId: 'w',
    tabId: 't',
    modeId: 'm',
    revision: 0,
    theme: 'dark',
    maxTargets: 4,
    targets: [marker('a')],
    ...changes,
  });

describe('validatePickBase', () => {
  // One annotation with room for four more is accepted, with room for five it isn't. `2 ** 53` is
  // one above the largest accepted revision. The rows with two annotations leave no room for more,
  // so that the count isn't the reason for the rejection.
  it.each<[string, object, boolean]>([
    ['with room for more annotations', {}, true],
    ['with more annotations than a draft can have', { maxTargets: 5 }, false],
    ['with a fractional number of annotations', { maxTargets: 2.5 }, false],
    ['with a document ID', { expectedDocumentId: 'd' }, true],
    ['with an empty document ID', { expectedDocumentId: '' }, false],
    ['with the largest possible revision', { revision: Number.MAX_SAFE_INTEGER }, true],
    ['with a revision that is too large', { revision: 2 ** 53 }, false],
    ['with a revision as text', { revision: '3' }, false],
    ['with the same target twice', { maxTargets: 0, targets: [marker('a'), marker('a')] }, false],
    [
      'with an invalid and a valid annotation',
      { maxTargets: 0, targets: [marker('a'), {}] },
      false,
    ],
  ])('checks a request %s', (_name, changes, isAccepted) => {
    expect(validatePick(changes) !== null).toBe(isAccepted);
  });

  it('removes unknown properties from the annotations of a web page', () => {
    // If the request were rejected, `copy` would be undefined and the comparison would fail.
    const [copy] = validatePick({ targets: [{ ...marker('a'), secret: 1 }] })?.targets ?? [];
    expect(copy).toEqual(marker('a'));
  });
});

/**
 * The viewport is wide enough for an area of the maximum size, 16,000 × 250 = 4,000,000, to fit
 * inside.
 */
const validateSubmission = (target: object, changes = {}) =>
  validateGuestSubmitMessage({
    sessionId: 's',
    target,
    viewport: { width: 16_000, height: 800 },
    ...changes,
  });

describe('validateGuestSubmitMessage', () => {
  // A height of 250.01 exceeds the maximum area. An area at y = 791 ends at 801, one pixel below
  // the viewport's height of 800, which is tolerated; 791.01 is not. The limit for comments counts
  // characters, not bytes: 2000 multibyte characters pass. `more` is an unknown property that
  // affects only the message as a whole, either by its size or because `JSON.stringify` throws for
  // a bigint.
  it.each<[string, object, object, boolean]>([
    ['an area of the maximum size', region('r', { rect: rect(16_000, 250) }), {}, true],
    ['an area that is too large', region('r', { rect: rect(16_000, 250.01) }), {}, false],
    [
      'an area that exceeds the viewport by one pixel',
      region('r', { rect: rect(10, 10, 0, 791) }),
      {},
      true,
    ],
    [
      'an area that exceeds the viewport by more than one pixel',
      region('r', { rect: rect(10, 10, 0, 791.01) }),
      {},
      false,
    ],
    ['an area to the left of the page', region('r', { rect: rect(10, 10, -1) }), {}, false],
    ['an element', named, {}, true],
    ['an element without the required texts', element, {}, false],
    ['an unknown action', named, { action: null }, false],
    ['a long comment with multibyte characters', named, { comment: '字'.repeat(2000) }, true],
    ['a comment that is too long', named, { comment: 'x'.repeat(2001) }, false],
    ['a message that is too large', named, { more: 'x'.repeat(65_536) }, false],
    ['a number that JSON can’t represent', named, { more: 1n }, false],
  ])('checks %s', (_name, target, changes, isAccepted) => {
    expect(validateSubmission(target, changes) !== null).toBe(isAccepted);
  });

  it('uses the action “create” and an empty comment by default', () => {
    // Only an omitted action gets the default; `action: null` is rejected above.
    expect(validateSubmission(named)).toMatchObject({ action: 'create', comment: '' });
  });
});

it('validateGuestState returns null if a comment refers to a missing annotation', () => {
  const state = { sessionId: 's', theme: 'light', maxTargets: 1, targets: [region('a')] };
  expect(validateGuestState(state)?.comments).toEqual({});
  expect(validateGuestState({ ...state, comments: { a: 'Why?' } })).not.toBeNull();
  // No target has the id b, and this invalidates the whole state instead of dropping the comment.
  expect(validateGuestState({ ...state, comments: { b: 'Why?' } })).toBeNull();
});

it('the rectangles of an annotation and its screenshot are clipped to the viewport', () => {
  const viewport = { width: 100, height: 80 };
  // Reaches from x = -50 to 0 and thus only touches the edge, so nothing is left.
  expect(clipRectToViewport(rect(50, 10, -50), viewport)).toBeNull();
  // Reaches from -50 to 450 in both directions, and so covers the whole viewport.
  expect(clipRectToViewport(rect(500, 500, -50, -50), viewport)).toEqual(rect(100, 80));
  // The padding is 20 on each side. At the left and top it is cut off, so the width becomes 50 +
  // 20 and the height 30 + 20.
  expect(paddedRectToViewport(rect(50, 30), viewport)).toEqual(rect(70, 50));
});
