import { useState } from 'react';
import { FilePath } from '../../transcript/files/file-path';
import type { FileChangeEntry } from '../lists/change-sets';
import { fileSelectionKey } from '../lists/use-file-diff';

/** `--row-tall` in pixels. */
const ROW_HEIGHT = 44;
/** More than are ever in sight, with some on both sides for the keyboard. */
const ROWS_ON_PAGE = 80;
const ROWS_BEFORE = 20;

interface ChangedFileListProps {
  files: readonly FileChangeEntry[];
  selected: FileChangeEntry;
  onSelect(file: FileChangeEntry): void;
}

/** The files to choose from. A new project may have thousands: only those near the sight are drawn. */
export function ChangedFileList({ files, selected, onSelect }: ChangedFileListProps) {
  const [from, setFrom] = useState(0);
  const [focused, setFocused] = useState<FileChangeEntry | null>(null);
  const drawn = [...files.entries()].filter(
    // Whoever is there with the keyboard stays there.
    ([place, file]) => (place >= from && place < from + ROWS_ON_PAGE) || file === focused,
  );
  return (
    <nav
      className="changed-files"
      aria-label="Changed files"
      onScroll={({ currentTarget: { scrollTop } }) => {
        const step = Math.floor(scrollTop / ROW_HEIGHT / ROWS_BEFORE) - 1;
        setFrom(Math.max(0, step) * ROWS_BEFORE);
      }}
    >
      <div className="changed-files__rows" style={{ height: files.length * ROW_HEIGHT }}>
        {drawn.map(([place, file]) => (
          <button
            key={fileSelectionKey(file)}
            type="button"
            className="changed-file"
            style={{ top: place * ROW_HEIGHT }}
            aria-current={file === selected || undefined}
            onClick={() => onSelect(file)}
            onFocus={() => setFocused(file)}
            onBlur={() => setFocused(null)}
          >
            <span className="changed-file__path" title={file.path}>
              <FilePath path={file.path} />
            </span>
            <span className="changed-file__section">{file.section}</span>
          </button>
        ))}
      </div>
    </nav>
  );
}
