import { useLayoutEffect, useRef, useState } from 'react';
import { classNames } from './class-names';
import { prefersReducedMotion } from './media';
import { observeSize } from './observe-size';

const activeTrigger = '[data-slot="tabs-trigger"][data-state="active"]';

/** Scrolls the list of tabs just far enough that the given tab is visible. */
function scrollIntoList(trigger: HTMLElement, list: Element, behavior: ScrollBehavior): void {
  const { offsetLeft: start, offsetWidth: width } = trigger;
  const left = Math.min(start, Math.max(list.scrollLeft, start + width - list.clientWidth));
  if (left !== list.scrollLeft) list.scrollTo({ left, behavior });
}

export type TabIndicatorProps = {
  activeValue?: string;
  className?: string;
  autoScrollActive?: boolean;
};

/** The line under the active tab. It must be inside a `TabsList`. */
export function TabIndicator({
  activeValue,
  className,
  autoScrollActive = true,
}: TabIndicatorProps) {
  const line = useRef<HTMLSpanElement>(null);
  const [position, setPosition] = useState<{ left: number; width: number } | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: must measure again whenever another tab becomes active
  useLayoutEffect(() => {
    const list = line.current?.closest('[data-slot="tabs-list"]');
    if (!list) return;
    const measure = () => {
      const trigger = list.querySelector<HTMLElement>(activeTrigger);
      if (!trigger) return;
      const { offsetLeft: left, offsetWidth: width } = trigger;
      setPosition((known) =>
        known?.left === left && known.width === width ? known : { left, width },
      );
    };
    measure();
    if (typeof ResizeObserver === 'undefined') return;
    return observeSize([list, ...list.querySelectorAll('[data-slot="tabs-trigger"]')], measure);
  }, [activeValue]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: must scroll whenever another tab becomes active
  useLayoutEffect(() => {
    const list = line.current?.closest('[data-slot="tabs-list"]');
    const trigger = list?.querySelector<HTMLElement>(activeTrigger);
    if (!autoScrollActive || !list || !trigger) return;
    const isFirst = position === null;
    scrollIntoList(trigger, list, isFirst || prefersReducedMotion() ? 'auto' : 'smooth');
  }, [activeValue, autoScrollActive]);

  return (
    <span
      // Creates a new element once the position is known, so that the line doesn't slide in from the left edge.
      key={position ? 'placed' : 'unplaced'}
      ref={line}
      data-slot="tab-indicator"
      aria-hidden="true"
      className={classNames('tab-indicator', className)}
      style={{
        width: position?.width ?? 0,
        opacity: position ? 1 : 0,
        transform: `translateX(${position?.left ?? 0}px)`,
      }}
    />
  );
}
