import { ChevronDown, ChevronRight, Plus, Undo2 } from 'lucide-react';
import { memo, useId, useSyncExternalStore } from 'react';
import { DiffStat, Icon, IconButton } from '../../kit';
import type { SnapshotStore } from '../../services/snapshot-store';
import { FilePath } from '../../transcript/files/file-path';
import { diffStatusLetter } from '../diff/parse-unified-diff';
import { type DiffCard, getVisibleRowRange, HEADER_HEIGHT, type ScrollWindow } from './card-layout';
import { DiffColumn } from './diff-column';
import type { DiffColumns } from './diff-columns';
import { useSyntaxColors } from './use-file-colors';
import { useProgressiveRowRendering } from './use-render-steps';
import type { WorkingTreeDiffFile } from './working-tree-diff';
import type { DiffSourceMode } from './working-tree-loader';

/** The number of rows that are rendered above and below the visible ones. */
const MARGIN = 8;

export interface DiffFileActions {
  toggleCollapse(displayPath: string): void;
  /** Absent if the files are read-only. */
  runFileAction?(file: WorkingTreeDiffFile, action: 'stage' | 'revert'): void;
}

interface DiffFileBodyProps {
  file: WorkingTreeDiffFile;
  columns: DiffColumns;
  top: number;
  scroll: SnapshotStore<ScrollWindow>;
  searched: string;
  digits: number;
}

/** Shows the lines of a changed file. Only the visible ones and a few around them are rendered. */
function DiffFileBody({ file, columns, top, scroll, searched, digits }: DiffFileBodyProps) {
  const colors = useSyntaxColors(file);
  const rowCount = columns[0]?.length ?? 0;
  // The range of visible rows. It is joined to a string, because React would treat a new array as a change.
  const visibleRange = useSyncExternalStore(scroll.subscribe, () =>
    getVisibleRowRange(scroll.getSnapshot(), top, rowCount).join(' '),
  );
  const [first = 0, end = 0] = visibleRange.split(' ').map(Number);
  // Renders in steps to stay responsive: first the visible lines as plain text, then syntax colors column by column,
  // then the off-screen rows nearby.
  const { step } = useProgressiveRowRendering(first, end, columns.length + 1);
  const margin = step > columns.length && end > first ? MARGIN : 0;
  const from = Math.max(0, first - margin);
  const to = Math.min(rowCount, end + margin);
  const { before, after } = colors.widths;
  const columnProps =
    columns.length > 1
      ? ([
          { name: 'Before', side: 'before', width: before },
          { name: 'After', side: 'after', width: after },
        ] as const)
      : ([{ name: 'Changes', side: 'after', width: Math.max(before, after) }] as const);
  return (
    <div className="diff-columns">
      {columnProps.map(({ name, side, width }, index) => (
        <DiffColumn
          // biome-ignore lint/suspicious/noArrayIndexKey: the two columns never change places
          key={index}
          label={`${name}: ${file.displayPath}`}
          rows={columns[index] ?? []}
          isPlain={step <= index}
          {...{ side, width, from, to, colors, searched, digits }}
        />
      ))}
    </div>
  );
}

function explainMissingLines({ isBinary, status, rawDiff }: WorkingTreeDiffFile): string {
  if (isBinary) return 'Binary file - diff not shown.';
  // Git writes a "+++" line even for an empty untracked file. If it is missing, the file's diff was left out because
  // there were too many new files.
  return status === 'untracked' && !rawDiff.includes('\n+++ ')
    ? 'Not shown, because there are too many new files. Open this file in “Changes”.'
    : 'No textual changes.';
}

interface DiffFileCardProps {
  card: DiffCard;
  mode: DiffSourceMode;
  isBusy: boolean;
  searched: string;
  /** The number of digits of the longest line number. It is the same for all files, so that their lines are aligned. */
  digits: number;
  scroll: SnapshotStore<ScrollWindow>;
  actions: DiffFileActions;
}

const isSame = (before: DiffFileCardProps, after: DiffFileCardProps): boolean => {
  const { card, ...others } = after;
  return (
    (Object.keys(card) as (keyof DiffCard)[]).every((key) => card[key] === before.card[key]) &&
    (Object.keys(others) as (keyof typeof others)[]).every((key) => others[key] === before[key])
  );
};

/** Shows a changed file with its path, its buttons and its lines. */
export const DiffFileCard = memo(function DiffFileCard(props: DiffFileCardProps) {
  const { card, mode, isBusy, searched, digits, scroll, actions } = props;
  const { file, columns, isCollapsed, top, height } = card;
  const { displayPath, status, isBinary } = file;
  const bodyId = useId();
  const isStaged = mode === 'staged';
  const { runFileAction } = actions;
  return (
    <div className="diff-card" style={{ top, height }}>
      <header className="diff-card__header">
        <span
          role="img"
          aria-label={`status: ${status}`}
          className={`diff-card__status diff-card__status--${status}`}
        >
          {diffStatusLetter(status)}
        </span>
        <button
          type="button"
          className="diff-card__toggle"
          title={displayPath}
          aria-label={`${isCollapsed ? 'Expand' : 'Collapse'} ${displayPath}`}
          aria-expanded={!isCollapsed}
          aria-controls={isCollapsed ? undefined : bodyId}
          onClick={() => actions.toggleCollapse(displayPath)}
        >
          <Icon icon={isCollapsed ? ChevronRight : ChevronDown} size={14} />
          <span className="diff-card__path">
            <FilePath path={displayPath} />
          </span>
        </button>
        {!isBinary && <DiffStat additions={file.additions} deletions={file.deletions} />}
        {runFileAction && (
          <>
            <IconButton
              icon={Undo2}
              title="Revert file"
              disabled={isBusy}
              onClick={() => runFileAction(file, 'revert')}
            />
            <IconButton
              icon={Plus}
              title={isStaged ? 'Already staged' : 'Stage file'}
              disabled={isBusy || isStaged}
              onClick={() => runFileAction(file, 'stage')}
            />
          </>
        )}
      </header>
      {!isCollapsed && (
        <div id={bodyId} style={{ height: height - HEADER_HEIGHT }}>
          {columns ? (
            <DiffFileBody
              {...{ file, columns, scroll, searched, digits }}
              top={top + HEADER_HEIGHT}
            />
          ) : (
            <p className="diff-card__note">{explainMissingLines(file)}</p>
          )}
        </div>
      )}
    </div>
  );
}, isSame);
