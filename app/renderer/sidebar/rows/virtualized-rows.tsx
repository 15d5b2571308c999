import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';

/** The height of a chat's row in pixels. Must match `--row-tall` in the styles. */
export const ROW_HEIGHT = 44;

/** A list that renders only the rows in or near its visible part. */
export function VirtualizedRows({
  name,
  label,
  count,
  scroller,
  children,
}: {
  name: string;
  label: string;
  count: number;
  scroller: HTMLElement | null;
  /** Renders the row with this index. `top` is its distance from the top of the list in pixels. */
  children(index: number, top: number): ReactNode;
}) {
  const list = useRef<HTMLUListElement>(null);
  const [scrollMargin, setScrollMargin] = useState(0);
  // Measured after each change, because content above the list may have grown without any scrolling.
  // biome-ignore lint/correctness/useExhaustiveDependencies: `children` changes with everything that may move the list
  useLayoutEffect(() => setScrollMargin(list.current?.offsetTop ?? 0), [children]);
  const virtualizer = useVirtualizer({
    count,
    getScrollElement: () => scroller,
    estimateSize: () => ROW_HEIGHT,
    overscan: 4,
    scrollMargin,
  });
  return (
    <ul
      ref={list}
      data-rows={name}
      aria-label={label}
      className="sidebar__rows"
      style={{ height: count * ROW_HEIGHT }}
    >
      {virtualizer.getVirtualItems().map(({ index }) => children(index, index * ROW_HEIGHT))}
    </ul>
  );
}
