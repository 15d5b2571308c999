import { useVirtualizer } from '@tanstack/react-virtual';
import { type CSSProperties, type ReactNode, useLayoutEffect, useRef, useState } from 'react';

/** `--row` in pixels. */
const ROW_HEIGHT = 30;

/** However many chats there are, the page has only those near the sight. */
export function ArchivedChatList({
  count,
  children,
}: {
  count: number;
  children(index: number, style: CSSProperties): ReactNode;
}) {
  const list = useRef<HTMLUListElement>(null);
  const [scrollMargin, setScrollMargin] = useState(0);
  // Whatever stands above it may have grown, but not because somebody scrolls.
  // biome-ignore lint/correctness/useExhaustiveDependencies: new with whatever is drawn around it
  useLayoutEffect(() => setScrollMargin(list.current?.offsetTop ?? 0), [children]);
  const virtualizer = useVirtualizer({
    count,
    getScrollElement: () => list.current?.closest('.settings__column') ?? null,
    estimateSize: () => ROW_HEIGHT,
    overscan: 4,
    scrollMargin,
  });
  return (
    <ul ref={list} className="archived-group__chats" style={{ height: count * ROW_HEIGHT }}>
      {virtualizer
        .getVirtualItems()
        .map(({ index }) => children(index, { top: index * ROW_HEIGHT }))}
    </ul>
  );
}
