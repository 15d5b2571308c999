import { observeSize } from './observe-size';

export const CORNER = 'toaster-corner';

/** Messages of the window come up in this corner, which controls may reach. */
const MESSAGE_CORNER = { width: 380, height: 80 };

/** Where it ends up, also while the page still slides. */
function rightEdgeOf(element: HTMLElement): number {
  let edge = element.offsetWidth;
  for (let at: Element | null = element; at instanceof HTMLElement; at = at.offsetParent) {
    edge += at.offsetLeft;
  }
  return edge;
}

export function heightInCorner(controls: HTMLElement): number {
  const { top, bottom, height } = controls.getBoundingClientRect();
  const isThere =
    height > 0 &&
    rightEdgeOf(controls) > window.innerWidth - MESSAGE_CORNER.width &&
    bottom > window.innerHeight - MESSAGE_CORNER.height;
  return isThere ? Math.ceil(window.innerHeight - top) : 0;
}

const reserved = new Map<Element, number>();

/** Keeps the messages clear of these controls, up to this height. */
export function reserveCorner(controls: Element, height: number): void {
  if (height > 0) reserved.set(controls, height);
  else reserved.delete(controls);
  document
    .querySelector<HTMLElement>(`.${CORNER}`)
    ?.style.setProperty('--corner-height', `${Math.max(0, ...reserved.values())}px`);
}

/** The `ref` of controls that may stand in the corner: no message covers them. */
export function keepInSight(controls: HTMLElement | null) {
  if (!controls) return;
  const stopObserving = observeSize([controls], () =>
    reserveCorner(controls, heightInCorner(controls)),
  );
  return () => {
    stopObserving();
    reserveCorner(controls, 0);
  };
}
