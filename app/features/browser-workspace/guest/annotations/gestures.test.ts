/*
 * Runs the gesture functions as a chain, passing each returned state into the next call, so plain
 * objects can stand in for pointer events.
 */
import { describe, expect, it } from 'vitest';
import {
  type AnnotationPointerSample,
  beginAnnotationGesture,
  consumeAnnotationClick,
  editorOutsideAction,
  finishAnnotationGesture,
  moveAnnotationGesture,
  NO_GESTURE,
} from './gestures';

const sample = (x: number, y = 0, changes: Partial<AnnotationPointerSample> = {}) => ({
  isTrusted: true,
  isPrimary: true,
  button: 0,
  buttons: 1,
  pointerId: 1,
  x,
  y,
  ...changes,
});
/**
 * `buttons` is 0 because nothing is held after the release, while `button` stays 0, the main
 * button, which `finishAnnotationGesture` requires.
 */
const release = (x: number, y = 0, changes = {}) => sample(x, y, { buttons: 0, ...changes });

describe('a touch or mouse press on the page', () => {
  it.each<[string, Partial<AnnotationPointerSample>]>([
    ['a script of the page', { isTrusted: false }],
    ['a second finger', { isPrimary: false }],
    ['another mouse button', { button: 2, buttons: 2 }],
  ])('doesn’t select anything if the event comes from %s', (_name, changes) => {
    expect(beginAnnotationGesture(sample(0, 0, changes))).toEqual(NO_GESTURE);
  });

  // With no moves in between, the release position alone decides: 4.9 stays below the threshold of
  // 5, and 5 reaches it. In the last case, the move to 40 sets `moved`, which the release at 1
  // keeps.
  it.each<[string, number[], number, boolean]>([
    ['a short distance', [], 4.9, false],
    ['the minimum distance', [], 5, true],
    ['far away and back', [40], 1, true],
  ])(
    'selects an area instead of an element if the pointer moves far enough: %s',
    (_name, way, end, isArea) => {
      const moved = way.reduce(
        (state, x) => moveAnnotationGesture(state, sample(x)),
        beginAnnotationGesture(sample(0)),
      );
      const { drag, state } = finishAnnotationGesture(moved, release(end));
      expect(drag?.moved).toBe(isArea);
      // A simulated click must not use up the block, or the real click after it would reach the
      // page.
      expect(consumeAnnotationClick(state, false)).toEqual({ state, isSwallowed: false });
      expect(consumeAnnotationClick(state, true)).toEqual({ state: NO_GESTURE, isSwallowed: true });
    },
  );

  it('doesn’t end when another finger is lifted', () => {
    const begun = beginAnnotationGesture(sample(0));
    const { state, drag } = finishAnnotationGesture(begun, release(9, 0, { pointerId: 2 }));
    expect([state, drag]).toEqual([begun, null]);
    // The pointer ID matches here, but no button is held. `toBe` matters because the pointer
    // listener recognizes ignored moves by object identity.
    expect(moveAnnotationGesture(begun, release(9))).toBe(begun);
  });
});

it('a click outside the comment card doesn’t close the card if the comment has changed', () => {
  expect(editorOutsideAction(true, true)).toBe('shake');
  expect(editorOutsideAction(true, false)).toBe('dismiss');
});
