import { useLayoutEffect, useState } from 'react';
import { observeSize } from '../../../kit';
import { hasRunningLayoutAnimation, selfAndAncestors } from './layout-animation';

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
  /** Null while the area moves. */
  bounds: Bounds | null;
}

const MOVES = [
  'transitionrun',
  'transitionstart',
  'transitionend',
  'transitioncancel',
  'animationstart',
  'animationend',
  'animationcancel',
  'scroll',
];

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

const isSame = (one: object | null | undefined, other: object | null | undefined) =>
  JSON.stringify(one) === JSON.stringify(other);

/** Where in the window the panel shows its page, and how large each workspace's pages last were. */
export function usePageArea(target: { element: HTMLElement; workspaceId: string } | null) {
  const [area, setArea] = useState<PageArea | null>(null);
  const [sizes, setSizes] = useState<Readonly<Record<string, Size>>>({});
  const element = target?.element ?? null;
  const workspaceId = target?.workspaceId ?? '';

  useLayoutEffect(() => {
    if (!element) {
      setArea(null);
      return;
    }
    const place = (bounds: Bounds | null) =>
      setArea((before) => {
        const next = { workspaceId, bounds };
        return isSame(before, next) ? before : next;
      });
    const update = () => {
      if (hasRunningLayoutAnimation(element)) {
        place(null);
        return;
      }
      const bounds = measure(element);
      if (!bounds) return;
      place(bounds);
      const { width, height } = bounds;
      setSizes((before) =>
        isSame(before[workspaceId], { width, height })
          ? before
          : { ...before, [workspaceId]: { width, height } },
      );
    };
    const updateIfAround = ({ target: moved }: Event) => {
      if (moved instanceof Node && moved.contains(element)) update();
    };

    update();
    const stopObserving = observeSize(selfAndAncestors(element), update);
    window.addEventListener('resize', update);
    for (const name of MOVES) window.addEventListener(name, updateIfAround, true);
    return () => {
      stopObserving();
      window.removeEventListener('resize', update);
      for (const name of MOVES) window.removeEventListener(name, updateIfAround, true);
    };
  }, [element, workspaceId]);

  return { area, sizes };
}
