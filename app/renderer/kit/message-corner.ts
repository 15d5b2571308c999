import { observeSize } from './observe-size';

export const MESSAGE_CORNER_CLASS = 'toaster-corner';

/**
 * The size of the corner in which toasts appear. If there are controls in this corner, the toasts appear above them.
 */
const MESSAGE_CORNER = { width: 380, height: 80 };

/** Returns the element's right edge, without the offset of an animation that is still running. */
function getRightEdge(element: HTMLElement): number {
  let edge = element.offsetWidth;
  let parent: Element | null = element;
  while (parent instanceof HTMLElement) {
    edge += parent.offsetLeft;
    parent = parent.offsetParent;
  }
  return edge;
}

export function getToastOffset(controls: HTMLElement): number {
  const { top, bottom, height } = controls.getBoundingClientRect();
  const isInCorner =
    height > 0 &&
    getRightEdge(controls) > window.innerWidth - MESSAGE_CORNER.width &&
    bottom > window.innerHeight - MESSAGE_CORNER.height;
  return isInCorner ? Math.ceil(window.innerHeight - top) : 0;
}

const reserved = new Map<Element, number>();

/** Moves the toasts up by `offsetPx`, so that they don't cover these controls. Pass 0 to move them back. */
export function moveToastsAboveControls(controls: Element, offsetPx: number): void {
  if (offsetPx > 0) reserved.set(controls, offsetPx);
  else reserved.delete(controls);
  document
    .querySelector<HTMLElement>(`.${MESSAGE_CORNER_CLASS}`)
    ?.style.setProperty('--corner-height', `${Math.max(0, ...reserved.values())}px`);
}

/** A `ref` for controls near the corner where toasts appear. Moves the toasts up if they would cover the controls. */
export function keepToastsAbove(controls: HTMLElement | null) {
  if (!controls) return;
  const stopObserving = observeSize([controls], () =>
    moveToastsAboveControls(controls, getToastOffset(controls)),
  );
  return () => {
    stopObserving();
    moveToastsAboveControls(controls, 0);
  };
}
