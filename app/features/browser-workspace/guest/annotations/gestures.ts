import { validateGuestSubmitMessage } from '../../contract/annotation-messages';
import type {
  BrowserAnnotationAction,
  BrowserAnnotationGuestSubmit,
  BrowserAnnotationRect,
  BrowserAnnotationTarget,
  BrowserAnnotationViewport,
} from '../../contract/annotations';

/**
 * The distance in pixels that the pointer has to be dragged to select an area instead of an element. Also the minimum
 * width and height of an area.
 */
export const DRAG_THRESHOLD = 5;

const MAIN_BUTTON = 0;
const MAIN_BUTTON_HELD = 1;

/** The properties of a pointer event that matter for annotations. */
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
  /**
   * Whether the pointer was moved far enough to select an area. Remains true if the pointer returns to its starting
   * point.
   */
  moved: boolean;
}

export interface AnnotationGestureState {
  drag: AnnotationDrag | null;
  /** Whether the next click belongs to the annotation and must not reach the page. */
  blockNextClick: boolean;
}

export const NO_GESTURE: AnnotationGestureState = { drag: null, blockNextClick: false };

export function beginAnnotationGesture(event: AnnotationPointerSample): AnnotationGestureState {
  const { isTrusted, isPrimary, button, buttons, pointerId, x, y } = event;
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

function updateDrag(drag: AnnotationDrag, { x, y }: AnnotationPointerSample): AnnotationDrag {
  const isFar = Math.hypot(x - drag.startX, y - drag.startY) >= DRAG_THRESHOLD;
  return { ...drag, x, y, moved: drag.moved || isFar };
}

/** Updates the gesture after a pointer movement. Returns the same object if the event doesn't belong to the gesture. */
export function moveAnnotationGesture(
  state: AnnotationGestureState,
  event: AnnotationPointerSample,
): AnnotationGestureState {
  const isHeld = (event.buttons & MAIN_BUTTON_HELD) !== 0;
  if (!state.drag || !isHeld || !matchesGesture(state, event)) return state;
  return { ...state, drag: updateDrag(state.drag, event) };
}

export function finishAnnotationGesture(
  state: AnnotationGestureState,
  event: AnnotationPointerSample,
): { state: AnnotationGestureState; drag: AnnotationDrag | null } {
  if (!state.drag || event.button !== MAIN_BUTTON || !matchesGesture(state, event)) {
    return { state, drag: null };
  }
  return { state: { drag: null, blockNextClick: true }, drag: updateDrag(state.drag, event) };
}

export const applyAnnotationCapacity = (
  state: AnnotationGestureState,
  maxTargets: number,
): AnnotationGestureState => (maxTargets === 0 ? NO_GESTURE : state);

export const consumeAnnotationClick = (
  state: AnnotationGestureState,
  isTrusted: boolean,
): { state: AnnotationGestureState; isSwallowed: boolean } =>
  isTrusted
    ? { state: NO_GESTURE, isSwallowed: state.blockNextClick }
    : { state, isSwallowed: false };

/** Returns what happens to the comment card when the user clicks outside it. */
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

export const getDraggedRect = ({
  startX,
  startY,
  x,
  y,
}: AnnotationDrag): BrowserAnnotationRect => ({
  x: Math.min(startX, x),
  y: Math.min(startY, y),
  width: Math.abs(x - startX),
  height: Math.abs(y - startY),
});
