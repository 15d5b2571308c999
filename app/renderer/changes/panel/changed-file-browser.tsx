/*
 * Connects the list of changed files with the diff of one of them. The selection is kept as a key,
 * not as an object, because each refresh may bring new entry objects for the same files. The key
 * is looked up in the current files, the entry found goes to useFileDiff, and its result decides
 * between the error banner, the skeleton and the diff.
 */
import { useMemo, useState } from 'react';
import { ErrorBanner, PanelSkeleton } from '../../kit';
import type { FileDiff } from '../diff/changed-file';
import { formatRenamedPath } from '../diff/parse-unified-diff';
import type { FileChangeEntry } from '../lists/change-sets';
import { fileSelectionKey, useFileDiff } from '../lists/use-file-diff';
import type { ChangeSource } from '../source/change-source';
import { DiffFileList } from '../working-tree/diff-file-list';
import type { WorkingTreeDiffFile } from '../working-tree/working-tree-diff';
import { ChangedFileList } from './changed-file-list';

/**
 * Without an old path, both sides get the same path, as for a file that wasn't renamed.
 */
const asDiffFile = ({ patch, path, oldPath = path, ...file }: FileDiff): WorkingTreeDiffFile => ({
  ...file,
  key: path,
  oldPath,
  newPath: path,
  displayPath: formatRenamedPath(oldPath, path),
  rawDiff: patch,
});

/** Shows the diff of a single file, which the user can collapse. */
function FileDiffBody({ file }: { file: FileDiff }) {
  const files = useMemo(() => [asDiffFile(file)], [file]);
  // Starts expanded for every selected file, because the parent gives this component a key per
  // file and so resets its state.
  const [collapsedFiles, setCollapsedFiles] = useState<ReadonlySet<string>>(new Set());
  // Created once, so the list gets the same actions object in each render. With only one file,
  // toggling either empties the set or makes it hold just that path.
  const [actions] = useState(() => ({
    toggleCollapse: (path: string) =>
      setCollapsedFiles((collapsed) => new Set(collapsed.has(path) ? [] : [path])),
  }));
  return (
    <DiffFileList
      {...{ files, collapsedFiles, actions }}
      viewMode="unified"
      mode="unstaged"
      busyFile={null}
      searched=""
    />
  );
}

interface ChangedFileBrowserProps {
  files: readonly FileChangeEntry[];
  source: ChangeSource;
}

/** Shows the list of changed files, and the diff of the selected one. */
export function ChangedFileBrowser({ files, source }: ChangedFileBrowserProps) {
  const [selectedKey, setSelectedKey] = useState<string | null>(null);
  // Falls back to the first file if nothing is selected yet or the selected file has left the
  // list.
  const selected = files.find((file) => fileSelectionKey(file) === selectedKey) ?? files[0];
  // Null for an empty list. After the state takes over this key, the comparison below is equal, so
  // it costs one extra render and doesn't loop.
  const shownKey = selected ? fileSelectionKey(selected) : null;
  // Selects the file that is shown by default, so that it stays selected when another file is added before it.
  if (shownKey !== selectedKey) setSelectedKey(shownKey);
  // Called before the return for an empty list, because hooks must run in every render. It accepts
  // an undefined selection.
  const { file, error, retry } = useFileDiff(source, files, selected);
  if (!selected) return <p className="changes__note">No file changes.</p>;
  return (
    <div className="changes__browser">
      <ChangedFileList
        files={files}
        selected={selected}
        onSelect={(file) => {
          setSelectedKey(fileSelectionKey(file));
          // A click on the file that is already open leaves the key unchanged and would load
          // nothing, so after an error it retries explicitly.
          if (file === selected && error) retry();
        }}
      />
      <section className="changes__diff" aria-label={`Diff for ${selected.path}`}>
        {error && (
          <ErrorBanner
            title="Couldn't load file diff"
            description={error}
            action={{ label: 'Retry', variant: 'secondary', size: 'sm', onClick: retry }}
          />
        )}
        {!error && !file && <PanelSkeleton label="Loading file diff" variant="text" count={6} />}
        {!error && file && <FileDiffBody key={fileSelectionKey(selected)} file={file} />}
      </section>
    </div>
  );
}
