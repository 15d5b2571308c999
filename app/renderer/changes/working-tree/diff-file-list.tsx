import { useLayoutEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { observeSize } from '../../kit';
import { createSnapshotStore } from '../../services/snapshot-store';
import { countLineNumberDigits } from '../../transcript/files/read-hunks';
import {
  getLineTop,
  getScrollTopAfterChange,
  getVisibleCardRange,
  HEADER_HEIGHT,
  layoutCards,
  ROW_HEIGHT,
  type ScrollWindow,
} from './card-layout';
import { type DiffFileActions, DiffFileCard } from './diff-file-card';
import { selectionStore } from './diff-selection';
import type { Matches } from './search-matches';
import type { WorkingTreeDiffState } from './use-working-tree-diff';
import type { WorkingTreeDiffFile } from './working-tree-diff';
import './diff-file-list.css';

/**
 * Returns the scroll position that the list had before it changed. If the list has become shorter, the browser may have
 * already reduced `scrollTop`, so the position from the last scroll event is used.
 */
function getPreviousScrollTop(surface: HTMLElement, lastKnownScrollTop: number): number {
  const { scrollTop, clientHeight, scrollHeight } = surface;
  const isAtEnd = scrollTop + clientHeight >= scrollHeight - 1;
  return isAtEnd ? Math.max(scrollTop, lastKnownScrollTop) : scrollTop;
}

/** The assumed visible area until the list has been measured. */
const FIRST_WINDOW: ScrollWindow = { top: 0, height: 720 };

interface DiffFileListProps
  extends Pick<WorkingTreeDiffState, 'mode' | 'viewMode' | 'collapsedFiles' | 'busyFile'> {
  files: readonly WorkingTreeDiffFile[];
  searched: string;
  matches?: Matches;
  actions: DiffFileActions;
}

/** Shows the changed files one below the other. Only files in or near the visible area are rendered. */
export function DiffFileList({
  files,
  mode,
  viewMode,
  collapsedFiles,
  busyFile,
  searched,
  matches,
  actions,
}: DiffFileListProps) {
  const surface = useRef<HTMLDivElement>(null);
  const [scroll] = useState(() => createSnapshotStore(FIRST_WINDOW));
  const layout = useMemo(
    () => layoutCards(files, viewMode, collapsedFiles),
    [files, viewMode, collapsedFiles],
  );
  const digits = useMemo(
    () => files.reduce((most, { hunks }) => Math.max(most, countLineNumberDigits(hunks)), 1),
    [files],
  );
  const lastLayout = useRef(layout);

  const [readWindow] = useState(() => () => {
    const element = surface.current;
    if (!element) return;
    const next = { top: element.scrollTop, height: element.clientHeight };
    scroll.publish((held) => (held.top === next.top && held.height === next.height ? held : next));
  });
  useLayoutEffect(() => {
    if (!surface.current) return;
    return observeSize([surface.current], readWindow);
  }, [readWindow]);
  useLayoutEffect(() => {
    const element = surface.current;
    if (element && lastLayout.current !== layout) {
      const before = getPreviousScrollTop(element, scroll.getSnapshot().top);
      element.scrollTop = getScrollTopAfterChange(lastLayout.current, layout, before);
      lastLayout.current = layout;
    }
    readWindow();
  }, [layout, scroll, readWindow]);

  const lastSearched = useRef('');
  useLayoutEffect(() => {
    const element = surface.current;
    // Scrolls to the first match once for each search, so that the user can scroll away afterwards.
    if (!element || !matches || matches.searched === lastSearched.current) return;
    lastSearched.current = matches.searched;
    if (!matches.first) return;
    const top = getLineTop(layout, matches.first);
    const inSight = top - element.scrollTop;
    const isSeen = inSight >= HEADER_HEIGHT && inSight + ROW_HEIGHT <= element.clientHeight;
    if (!isSeen) element.scrollTop = top - element.clientHeight / 3;
  }, [matches, layout]);

  const [first = 0, end = 0] = useSyncExternalStore(scroll.subscribe, () =>
    getVisibleCardRange(layout, scroll.getSnapshot()).join(' '),
  )
    .split(' ')
    .map(Number);
  // If a file has the focus or the selection, it stays rendered even when scrolled out of view. Unmounting it would
  // lose them.
  const [focused, setFocused] = useState<string | null>(null);
  const selected = useSyncExternalStore(
    selectionStore.subscribe,
    () =>
      selectionStore.getSnapshot()?.[0].column.closest<HTMLElement>('[data-file]')?.dataset.file,
  );
  const renderedCards = layout.cards.filter(
    ({ file: { key } }, index) =>
      (index >= first && index < end) || key === focused || key === selected,
  );
  return (
    <div ref={surface} className="diff-files" onScroll={readWindow}>
      <ul className="diff-files__list" aria-label="Changed files" style={{ height: layout.height }}>
        {renderedCards.map((card) => (
          <li
            key={card.file.key}
            data-file={card.file.key}
            onFocus={() => setFocused(card.file.key)}
            onBlur={() => setFocused(null)}
          >
            <DiffFileCard
              card={card}
              isBusy={busyFile === card.file.displayPath}
              {...{ mode, searched, digits, scroll, actions }}
            />
          </li>
        ))}
      </ul>
    </div>
  );
}
