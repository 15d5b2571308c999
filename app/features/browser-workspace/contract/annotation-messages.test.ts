import { describe, expect, it } from 'vitest';
import {
  validateGuestState,
  validateGuestSubmitMessage,
  validatePickBase,
} from './annotation-messages';
import { clipRectToViewport, paddedRectToViewport } from './annotation-rects';

const rect = (width = 10, height = 10, x = 0, y = 0) => ({ x, y, width, height });
const region = (id = 'r', changes = {}) => ({
  kind: 'region',
  id,
  rect: rect(),
  documentRect: rect(10, 10, -5, 900),
  ...changes,
});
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
  it.each<[string, object, boolean]>([
    ['with room for the rest', {}, true],
    ['with more marks than a draft takes', { maxTargets: 5 }, false],
    ['with half a mark', { maxTargets: 2.5 }, false],
    ['with its document', { expectedDocumentId: 'd' }, true],
    ['with a nameless document', { expectedDocumentId: '' }, false],
    ['with the last revision', { revision: Number.MAX_SAFE_INTEGER }, true],
    ['with a revision beyond all', { revision: 2 ** 53 }, false],
    ['with a written revision', { revision: '3' }, false],
    ['with one target twice', { maxTargets: 0, targets: [marker('a'), marker('a')] }, false],
    ['with a bad mark among good ones', { maxTargets: 0, targets: [marker('a'), {}] }, false],
  ])(
    'accepts or refuses a request %s (changes: %j, accepted: %s)',
    (_name, changes, isAccepted) => {
      expect(validatePick(changes) !== null).toBe(isAccepted);
    },
  );

  it('returns a copy without unknown properties', () => {
    const [copy] = validatePick({ targets: [{ ...marker('a'), secret: 1 }] })?.targets ?? [];
    expect(copy).toEqual(marker('a'));
  });
});

const validateSubmission = (target: object, changes = {}) =>
  validateGuestSubmitMessage({
    sessionId: 's',
    target,
    viewport: { width: 16_000, height: 800 },
    ...changes,
  });

describe('validateGuestSubmitMessage', () => {
  it.each<[string, object, object, boolean]>([
    ['an area as large as allowed', region('r', { rect: rect(16_000, 250) }), {}, true],
    ['a larger one', region('r', { rect: rect(16_000, 250.01) }), {}, false],
    ['one pixel outside', region('r', { rect: rect(10, 10, 0, 791) }), {}, true],
    ['more than that outside', region('r', { rect: rect(10, 10, 0, 791.01) }), {}, false],
    ['a place left of the page', region('r', { rect: rect(10, 10, -1) }), {}, false],
    ['an element', named, {}, true],
    ['an element without its texts', element, {}, false],
    ['no known action', named, { action: null }, false],
    ['a long comment of wide letters', named, { comment: '字'.repeat(2000) }, true],
    ['a comment that is too long', named, { comment: 'x'.repeat(2001) }, false],
    ['a message that is too large', named, { more: 'x'.repeat(65_536) }, false],
    ['a number without a JSON form', named, { more: 1n }, false],
  ])(
    'accepts or refuses %s (target: %j, message: %j, accepted: %s)',
    (_name, target, changes, isAccepted) => {
      expect(validateSubmission(target, changes) !== null).toBe(isAccepted);
    },
  );

  it('uses the action “create” and an empty comment by default', () => {
    expect(validateSubmission(named)).toMatchObject({ action: 'create', comment: '' });
  });
});

it('validateGuestState accepts only comments on targets in the same state', () => {
  const state = { sessionId: 's', theme: 'light', maxTargets: 1, targets: [region('a')] };
  expect(validateGuestState(state)?.comments).toEqual({});
  expect(validateGuestState({ ...state, comments: { a: 'Why?' } })).not.toBeNull();
  expect(validateGuestState({ ...state, comments: { b: 'Why?' } })).toBeNull();
});

it('the rectangles of an annotation and its screenshot are clipped to the viewport', () => {
  const viewport = { width: 100, height: 80 };
  expect(clipRectToViewport(rect(50, 10, -50), viewport)).toBeNull();
  expect(clipRectToViewport(rect(500, 500, -50, -50), viewport)).toEqual(rect(100, 80));
  expect(paddedRectToViewport(rect(50, 30), viewport)).toEqual(rect(70, 50));
});
