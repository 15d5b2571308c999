import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';

/** The height of a chat's row in pixels: `--row-tall`. */
export const ROW_HEIGHT = 44;

/** A list that has only the rows near the sight on the page. */
export function WindowedRows({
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
  /** Draws a row so far down the list, in pixels. */
  children(index: number, top: number): ReactNode;
}) {
  const list = useRef<HTMLUListElement>(null);
  const [scrollMargin, setScrollMargin] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another one comes with whatever may have moved it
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
