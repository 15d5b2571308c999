/** Whatever takes longer is no movement to a place. */
const LONGEST_MS = 1000;
const LAYOUT_PROPERTIES = new Set([
  'width',
  'min-width',
  'max-width',
  'height',
  'flex-basis',
  'transform',
  'translate',
  'left',
  'right',
  'top',
  'bottom',
  'inset',
  'margin-left',
  'margin-right',
]);

/** Whether it moves or resizes its element. */
export function isLayoutAnimation(animation: Animation): boolean {
  const { effect, playState } = animation;
  const endTime = effect?.getComputedTiming().endTime;
  if (playState !== 'running' || typeof endTime !== 'number' || endTime > LONGEST_MS) return false;
  if (animation instanceof CSSTransition)
    return LAYOUT_PROPERTIES.has(animation.transitionProperty);
  if (!(effect instanceof KeyframeEffect)) return false;
  return effect.getKeyframes().some((frame) => 'transform' in frame || 'translate' in frame);
}

export function selfAndAncestors(element: Element): Element[] {
  const { parentElement } = element;
  return parentElement ? [element, ...selfAndAncestors(parentElement)] : [element];
}

/** The element is on its way to its place, by itself or with what holds it. */
export const hasRunningLayoutAnimation = (element: Element): boolean =>
  selfAndAncestors(element).some((each) => each.getAnimations().some(isLayoutAnimation));
