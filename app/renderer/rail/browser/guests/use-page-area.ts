/*
 * Tracks where the container of a browser page lies in the window and remembers the last measured
 * size for each workspace. Resizes, scrolling and animation events all lead to the same update,
 * which reports null bounds during a layout animation and measures again afterwards.
 */
import { useLayoutEffect, useState } from 'react';
import { observeSize } from '../../../kit';
import { getSelfAndAncestors, hasRunningLayoutAnimation } from './layout-animation';

export interface Size {
  width: number;
  height: number;
}

export interface Bounds extends Size {
  left: number;
  top: number;
}

export interface PageArea {
  workspaceId: string;
  /** The position of the page on the screen, or null while the page is moving. */
  bounds: Bounds | null;
}

const LAYOUT_EVENTS = [
  'transitionrun',
  'transitionstart',
  'transitionend',
  'transitioncancel',
  'animationstart',
  'animationend',
  'animationcancel',
  'scroll',
];

/**
 * Rounds to whole pixels first, so a width of 0.4 becomes 0 and counts as having no area.
 */
function measure(element: Element): Bounds | null {
  const { left, top, width, height } = element.getBoundingClientRect();
  const [x, y, w, h] = [left, top, width, height].map(Math.round) as [
    number,
    number,
    number,
    number,
  ];
  return w > 0 && h > 0 ? { left: x, top: y, width: w, height: h } : null;
}

/**
 * Compares the JSON text, so both objects must list their keys in the same order. A missing value
 * never equals an object.
 */
const isSame = (a: object | null | undefined, b: object | null | undefined) =>
  JSON.stringify(a) === JSON.stringify(b);

export function useMeasureBrowserPageArea(
  pageContainer: { element: HTMLElement; workspaceId: string } | null,
) {
  const [area, setArea] = useState<PageArea | null>(null);
  const [sizes, setSizes] = useState<Readonly<Record<string, Size>>>({});
  const element = pageContainer?.element ?? null;
  const workspaceId = pageContainer?.workspaceId ?? '';

  useLayoutEffect(() => {
    if (!element) {
      // Only the area is cleared. The sizes stay available for workspaces that aren't shown.
      setArea(null);
      return;
    }
    const setBounds = (bounds: Bounds | null) =>
      setArea((before) => {
        const newArea = { workspaceId, bounds };
        // Returning the previous object lets React skip a render when nothing has moved.
        return isSame(before, newArea) ? before : newArea;
      });
    const update = () => {
      if (hasRunningLayoutAnimation(element)) {
        setBounds(null);
        return;
      }
      const bounds = measure(element);
      // An element without an area keeps the last known bounds and size.
      if (!bounds) return;
      setBounds(bounds);
      const { width, height } = bounds;
      setSizes((before) =>
        isSame(before[workspaceId], { width, height })
          ? before
          : { ...before, [workspaceId]: { width, height } },
      );
    };
    const updateIfAncestor = ({ target: eventTarget }: Event) => {
      // Only the element itself or something around it can move it, so events from elsewhere on
      // the page are ignored.
      if (eventTarget instanceof Node && eventTarget.contains(element)) update();
    };

    update();
    const stopObserving = observeSize(getSelfAndAncestors(element), update);
    window.addEventListener('resize', update);
    // Listens in the capture phase because scroll events of inner elements don't bubble up to the
    // window.
    for (const name of LAYOUT_EVENTS) window.addEventListener(name, updateIfAncestor, true);
    return () => {
      stopObserving();
      window.removeEventListener('resize', update);
      // The capture flag must match the one used when adding, or the listener would stay attached.
      for (const name of LAYOUT_EVENTS) window.removeEventListener(name, updateIfAncestor, true);
    };
  }, [element, workspaceId]);

  return { area, sizes };
}
