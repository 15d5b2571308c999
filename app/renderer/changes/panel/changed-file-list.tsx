import { type CSSProperties, useLayoutEffect, useRef, useState } from 'react';
import { useVirtualizedRows } from '../../kit/use-virtualized-rows';
import { FilePath } from '../../transcript/files/file-path';
import type { FileChangeEntry } from '../lists/change-sets';
import { fileSelectionKey } from '../lists/use-file-diff';

/** The height of a row in pixels, which is `--row-tall` in the style sheets. */
const ROW_HEIGHT = 44;

/** Keeps the visible rows in place when an agent adds files above them. */
function useStableScrollPosition(files: readonly FileChangeEntry[]) {
  const list = useRef<HTMLElement>(null);
  const filesBefore = useRef(files);
  useLayoutEffect(() => {
    if (!list.current) return;
    const topRow = Math.floor(list.current.scrollTop / ROW_HEIGHT);
    const topFile = filesBefore.current[topRow];
    const topFileKey = topFile && fileSelectionKey(topFile);
    const newRow = files.findIndex((file) => fileSelectionKey(file) === topFileKey);
    if (newRow > topRow) list.current.scrollTop += (newRow - topRow) * ROW_HEIGHT;
    filesBefore.current = files;
  }, [files]);
  return list;
}

interface ChangedFileListProps {
  files: readonly FileChangeEntry[];
  selected: FileChangeEntry;
  onSelect(file: FileChangeEntry): void;
}

/** Lists the changed files. Only the visible rows are rendered, because a new project may have thousands of files. */
export function ChangedFileList({ files, selected, onSelect }: ChangedFileListProps) {
  const { drawn, setFocused, onScroll } = useVirtualizedRows({
    count: files.length,
    rowHeight: ROW_HEIGHT,
    rowsToRender: 64,
    rowsAbove: 8,
  });
  const list = useStableScrollPosition(files);
  const openedKey = fileSelectionKey(selected);
  const [reserved, setReserved] = useState({ opened: openedKey, rows: files.length });
  // Keeps the height of the list until the user opens another file. Otherwise, the diff below the list would move
  // whenever the list gets another file.
  if (reserved.opened !== openedKey) setReserved({ opened: openedKey, rows: files.length });
  return (
    <nav
      ref={list}
      className="changed-files"
      aria-label="Changed files"
      style={{ '--rows': reserved.rows } as CSSProperties}
      onScroll={onScroll}
    >
      <div className="changed-files__rows" style={{ height: files.length * ROW_HEIGHT }}>
        {drawn.map((index) => {
          const file = files[index] as FileChangeEntry;
          return (
            <button
              key={fileSelectionKey(file)}
              type="button"
              className="changed-file"
              style={{ top: index * ROW_HEIGHT }}
              aria-current={file === selected || undefined}
              onClick={() => onSelect(file)}
              onFocus={() => setFocused(index)}
            >
              <span className="changed-file__path" title={file.path}>
                <FilePath path={file.path} />
              </span>
              <span className="changed-file__section">{file.section}</span>
            </button>
          );
        })}
      </div>
    </nav>
  );
}
