import { useVirtualizer } from '@tanstack/react-virtual';
import { type CSSProperties, type ReactNode, useLayoutEffect, useRef, useState } from 'react';

/** The height of a row in pixels. Must match `--row` in the style sheet. */
const ROW_HEIGHT = 30;

/** A list of any length that renders only the chats near the visible part. */
export function ArchivedChatList({
  count,
  children,
}: {
  count: number;
  children(index: number, style: CSSProperties): ReactNode;
}) {
  const list = useRef<HTMLUListElement>(null);
  const [scrollMargin, setScrollMargin] = useState(0);
  // Measured after each change, because content above the list may have grown without any scrolling.
  // biome-ignore lint/correctness/useExhaustiveDependencies: `children` changes with everything that may move the list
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
