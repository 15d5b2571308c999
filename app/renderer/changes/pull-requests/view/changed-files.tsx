import { memo, type ReactNode, useEffect, useLayoutEffect, useState } from 'react';
import type { RepositoryPullRequestFile } from '../../../../features/project-source/contract/pull-requests';
import { ErrorBanner, PanelSkeleton } from '../../../kit';
import { formatCount } from '../../../kit/format-count';
import { FileDiffSection } from '../../../transcript/files/diff-viewer';
import { countPatchLineNumberDigits } from '../../../transcript/files/read-hunks';
import { type PullRequestPlace, usePullRequestFiles } from '../use-pull-request';

/**
 * The maximum number of files that are initially expanded. Fewer files are expanded if they contain more than
 * `OPEN_LINES` changed lines in total.
 */
const OPEN_FILES = 20;
const OPEN_LINES = 400;
/**
 * How many expanded files are rendered in each step. Collapsed files are rendered faster, so a step contains more of
 * them.
 */
const OPEN_AT_ONCE = 4;
const CLOSED_AT_ONCE = 20;

/** Returns how many files to render. The number grows step by step, so that the window stays responsive. */
function useRenderedFileCount(total: number): number {
  const [renderedCount, setRenderedCount] = useState(OPEN_AT_ONCE);
  useEffect(() => {
    if (renderedCount >= total) return;
    const addedCount = renderedCount < OPEN_FILES ? OPEN_AT_ONCE : CLOSED_AT_ONCE;
    const timer = setTimeout(() => setRenderedCount(renderedCount + addedCount));
    return () => clearTimeout(timer);
  }, [renderedCount, total]);
  return Math.min(renderedCount, total);
}

/**
 * Returns how many files at the top of the list are initially expanded. Together, they have at most `OPEN_LINES`
 * changed lines.
 */
function countOpenFiles(files: readonly RepositoryPullRequestFile[]): number {
  let lines = 0;
  const end = files.findIndex(({ additions, deletions }) => {
    lines += additions + deletions;
    return lines > OPEN_LINES;
  });
  return end < 0 ? files.length : end;
}

const FileOfPullRequest = memo(FileDiffSection);

/** Shows the changed files. They are rendered step by step, so that the window stays responsive. */
function FileList({
  files,
  onDrawn,
}: {
  files: readonly RepositoryPullRequestFile[];
  /** Called when all changed files have been rendered. */
  onDrawn(): void;
}) {
  const renderedCount = useRenderedFileCount(files.length);
  const isComplete = renderedCount === files.length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: must call `onDrawn` only once
  useLayoutEffect(() => {
    if (isComplete) onDrawn();
  }, [isComplete]);
  const [expandedCount] = useState(() => Math.min(countOpenFiles(files), OPEN_FILES));
  const [digits] = useState(() => countPatchLineNumberDigits(files.map(({ patch }) => patch)));
  return (
    <div className="diff-viewer" style={{ '--list-digits': digits } as React.CSSProperties}>
      {files.slice(0, renderedCount).map((file, index) => (
        <FileOfPullRequest key={file.path} diff={file} isOpenAtFirst={index < expandedCount} />
      ))}
    </div>
  );
}

interface PullRequestFilesChangedProps {
  place: PullRequestPlace;
  headSha: string | null;
  fileCount: number;
  /** The discussion, which is shown below the files. */
  children?: ReactNode;
}

/** Shows the changed files of a pull request, followed by its discussion. */
export function PullRequestFilesChanged({
  place,
  headSha,
  fileCount,
  children,
}: PullRequestFilesChangedProps) {
  const { files, warning, error, isLoading, retry } = usePullRequestFiles(place, headSha);
  const [areFilesShown, setAreFilesShown] = useState(false);
  return (
    <section className="request-files" aria-label="Files changed">
      <header className="visually-hidden">
        <h3>Files changed</h3>
        <p>
          Review the complete {children ? 'diff and discuss the change below' : 'pull request diff'}
          .
        </p>
        {formatCount(fileCount, 'file')}
      </header>
      {isLoading && <PanelSkeleton label="Loading pull request files" variant="text" count={6} />}
      {warning && <ErrorBanner tone="warning" title={warning} />}
      {error && <ErrorBanner title={error} action={{ label: 'Retry', onClick: retry }} />}
      {/* The key creates a new list for each head commit. */}
      {files.length > 0 && (
        <FileList key={headSha} files={files} onDrawn={() => setAreFilesShown(true)} />
      )}
      {/* Shows the discussion only after all files, because these would otherwise push it down. */}
      {!isLoading && (areFilesShown || files.length === 0) && children}
    </section>
  );
}
