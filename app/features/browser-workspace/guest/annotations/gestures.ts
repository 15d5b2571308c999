import { validateGuestSubmitMessage } from '../../contract/annotation-messages';
import type {
  BrowserAnnotationAction,
  BrowserAnnotationGuestSubmit,
  BrowserAnnotationRect,
  BrowserAnnotationTarget,
  BrowserAnnotationViewport,
} from '../../contract/annotations';

/** From here on a press draws an area. An area is at least as wide and as high. */
export const DRAG_THRESHOLD = 5;

const MAIN_BUTTON = 0;
const MAIN_BUTTON_HELD = 1;

/** What counts of a pointer event. */
export type AnnotationPointerSample = Pick<
  PointerEvent,
  'isTrusted' | 'isPrimary' | 'button' | 'buttons' | 'pointerId' | 'x' | 'y'
>;

export interface AnnotationDrag {
  pointerId: number;
  startX: number;
  startY: number;
  x: number;
  y: number;
  /** Stays true when the pointer comes back to where it began. */
  moved: boolean;
}

export interface AnnotationGestureState {
  drag: AnnotationDrag | null;
  /** The click that follows a gesture is not for the page. */
  blockNextClick: boolean;
}

export const NO_GESTURE: AnnotationGestureState = { drag: null, blockNextClick: false };

export function beginAnnotationGesture(sample: AnnotationPointerSample): AnnotationGestureState {
  const { isTrusted, isPrimary, button, buttons, pointerId, x, y } = sample;
  const isPress = button === MAIN_BUTTON && (buttons & MAIN_BUTTON_HELD) !== 0;
  if (!isTrusted || !isPrimary || !isPress) return NO_GESTURE;
  return {
    drag: { pointerId, startX: x, startY: y, x, y, moved: false },
    blockNextClick: true,
  };
}

export const matchesGesture = (
  { drag }: AnnotationGestureState,
  { isTrusted, isPrimary, pointerId }: AnnotationPointerSample,
): boolean => drag !== null && isTrusted && isPrimary && drag.pointerId === pointerId;

function moved(drag: AnnotationDrag, { x, y }: AnnotationPointerSample): AnnotationDrag {
  const isFar = Math.hypot(x - drag.startX, y - drag.startY) >= DRAG_THRESHOLD;
  return { ...drag, x, y, moved: drag.moved || isFar };
}

/** Answers the very same state for a sample of no concern. */
export function moveAnnotationGesture(
  state: AnnotationGestureState,
  sample: AnnotationPointerSample,
): AnnotationGestureState {
  const isHeld = (sample.buttons & MAIN_BUTTON_HELD) !== 0;
  if (!state.drag || !isHeld || !matchesGesture(state, sample)) return state;
  return { ...state, drag: moved(state.drag, sample) };
}

export function finishAnnotationGesture(
  state: AnnotationGestureState,
  sample: AnnotationPointerSample,
): { state: AnnotationGestureState; drag: AnnotationDrag | null } {
  if (!state.drag || sample.button !== MAIN_BUTTON || !matchesGesture(state, sample)) {
    return { state, drag: null };
  }
  return { state: { drag: null, blockNextClick: true }, drag: moved(state.drag, sample) };
}

export const applyAnnotationCapacity = (
  state: AnnotationGestureState,
  maxTargets: number,
): AnnotationGestureState => (maxTargets === 0 ? NO_GESTURE : state);

/** Clicks that scripts of the page make pass, and block nothing. */
export const consumeAnnotationClick = (
  state: AnnotationGestureState,
  isTrusted: boolean,
): { state: AnnotationGestureState; isSwallowed: boolean } =>
  isTrusted
    ? { state: NO_GESTURE, isSwallowed: state.blockNextClick }
    : { state, isSwallowed: false };

/** What a click beside the comment card does to it. */
export const editorOutsideAction = (isEditing: boolean, isDirty: boolean): 'shake' | 'dismiss' =>
  isEditing && isDirty ? 'shake' : 'dismiss';

export const prepareAnnotationSubmission = (
  sessionId: string,
  target: BrowserAnnotationTarget,
  viewport: BrowserAnnotationViewport,
  action: BrowserAnnotationAction = 'create',
  comment = '',
): BrowserAnnotationGuestSubmit | null =>
  validateGuestSubmitMessage({ sessionId, target, viewport, action, comment });

export const regionDocumentRect = (
  rect: BrowserAnnotationRect,
  scrollX: number,
  scrollY: number,
): BrowserAnnotationRect => ({ ...rect, x: rect.x + scrollX, y: rect.y + scrollY });

export const dragRect = ({ startX, startY, x, y }: AnnotationDrag): BrowserAnnotationRect => ({
  x: Math.min(startX, x),
  y: Math.min(startY, y),
  width: Math.abs(x - startX),
  height: Math.abs(y - startY),
});
