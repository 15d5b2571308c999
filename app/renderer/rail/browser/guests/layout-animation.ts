const MAX_DURATION_MS = 1000;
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

/** Returns whether the animation moves or resizes its element. */
export function isLayoutAnimation(animation: Animation): boolean {
  const { effect, playState } = animation;
  const endTime = effect?.getComputedTiming().endTime;
  if (playState !== 'running' || typeof endTime !== 'number' || endTime > MAX_DURATION_MS)
    return false;
  if (animation instanceof CSSTransition)
    return LAYOUT_PROPERTIES.has(animation.transitionProperty);
  if (!(effect instanceof KeyframeEffect)) return false;
  return effect.getKeyframes().some((frame) => 'transform' in frame || 'translate' in frame);
}

export function getSelfAndAncestors(element: Element): Element[] {
  const { parentElement } = element;
  return parentElement ? [element, ...getSelfAndAncestors(parentElement)] : [element];
}

/** Returns whether an animation is moving or resizing the element or one of its ancestors. */
export const hasRunningLayoutAnimation = (element: Element): boolean =>
  getSelfAndAncestors(element).some((each) => each.getAnimations().some(isLayoutAnimation));
