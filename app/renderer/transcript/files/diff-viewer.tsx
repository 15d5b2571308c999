/*
 * Shows file changes as a list of collapsible sections under a summary with the totals.
 * `DiffViewer` pairs each diff with its entry in the undo manifest by path and passes both to a
 * `FileDiffSection`. That section creates its `DiffBody` only when it is first opened, so patches
 * of unopened files aren't parsed into lines. `DiffBody` then parses the patch and leaves the
 * rendering of the lines to `DiffLines`, or shows a message if there are none to show.
 */
import { ChevronDown, ChevronRight, PencilLine } from 'lucide-react';
import { useId, useMemo, useState } from 'react';
import { getHtmlAttributesForQuotableText } from '../../conversation/pills/selectable-region';
import type { FileDiff } from '../../conversation/rows/timeline-block';
import {
  DiffStat,
  ErrorBanner,
  Icon,
  ScrollArea,
  ScrollAreaScrollbar,
  ScrollAreaViewport,
  ShortcutTooltip,
} from '../../kit';
import { DiffLines } from './diff-lines';
import { FilePath } from './file-path';
import { languageFromPath } from './language-from-path';
import { parseUnifiedDiffLines } from './parse-unified-diff-lines';
import { countPatchLineNumberDigits } from './read-hunks';
import './diff-viewer.css';

/**
 * How long the scrollbar stays visible after its last use, in milliseconds.
 */
const SCROLLBAR_HIDE_MS = 400;

/** Shows the changed lines of one file. */
export function DiffBody({ diff }: { diff: FileDiff }) {
  const { patch = '', patch_omitted: isOmitted } = diff;
  // Runs before the early returns below, because React needs the same hooks in each render. An
  // omitted patch isn't parsed.
  const lines = useMemo(() => (isOmitted ? [] : parseUnifiedDiffLines(patch)), [patch, isOmitted]);
  if (isOmitted) {
    return (
      <ErrorBanner
        tone="info"
        title="Diff too large to retain."
        description="Counts show reported edits and may include overlapping changes."
      />
    );
  }
  // Covers a missing or empty patch as well as one in which the parser finds no lines.
  if (lines.length === 0) {
    return <p className="diff-viewer__more">This change can’t be shown line by line.</p>;
  }
  // The patch serves as the key of `DiffLines`, which needs a new one for each diff. A changed
  // patch therefore starts again with the first lines instead of keeping the old number of
  // rendered lines.
  return (
    <ScrollArea className="diff-viewer__scroll-area" scrollHideDelay={SCROLLBAR_HIDE_MS}>
      <ScrollAreaViewport
        className="diff-viewer__lines"
        role="group"
        tabIndex={0}
        aria-label={`Changes of ${diff.path ?? 'a file'}`}
      >
        <DiffLines key={patch} lines={lines} language={languageFromPath(diff.path ?? '')} />
      </ScrollAreaViewport>
      <ScrollAreaScrollbar orientation="horizontal" />
    </ScrollArea>
  );
}

interface FileDiffSectionProps {
  diff: FileDiff;
  /** Whether the file's original content was kept. If this is "unknown", the change can't be undone. */
  baseline?: unknown;
  /**
   * Identifies the section when the user quotes selected text. Without it, neither the path nor
   * the lines get the attributes for quoting.
   */
  selectionBlockId?: string;
  /**
   * Is read only when the section is mounted; later changes have no effect.
   */
  isOpenAtFirst?: boolean;
}

/** Shows the changes of one file, initially collapsed. */
export function FileDiffSection({
  diff,
  baseline,
  selectionBlockId,
  isOpenAtFirst = false,
}: FileDiffSectionProps) {
  const [isExpanded, setIsExpanded] = useState(isOpenAtFirst);
  // Stays true after the first opening. The body is then only hidden when the section is
  // collapsed, so it keeps its state, such as the number of lines already rendered. Until then,
  // `aria-controls` is left out because the element it would name doesn't exist.
  const [wasExpanded, setWasExpanded] = useState(isOpenAtFirst);
  const bodyId = useId();
  const region = selectionBlockId
    ? getHtmlAttributesForQuotableText(selectionBlockId, 'assistant_diff')
    : {};
  return (
    <section className="diff-viewer__file">
      <button
        type="button"
        className="diff-viewer__toggle"
        aria-expanded={isExpanded}
        aria-controls={wasExpanded ? bodyId : undefined}
        onClick={() => {
          setIsExpanded(!isExpanded);
          setWasExpanded(true);
        }}
      >
        <Icon icon={isExpanded ? ChevronDown : ChevronRight} size={14} />
        <span className="diff-viewer__path" {...region}>
          <FilePath path={diff.path ?? ''} />
        </span>
        {baseline === 'unknown' && (
          <ShortcutTooltip label="Pre-execution bytes were not captured for this file (oversized, binary, or in a denylisted directory). Undo is disabled.">
            <span className="badge">baseline not captured</span>
          </ShortcutTooltip>
        )}
        <DiffStat additions={diff.additions ?? 0} deletions={diff.deletions ?? 0} />
      </button>
      {wasExpanded && (
        <div id={bodyId} hidden={!isExpanded} {...region}>
          <DiffBody diff={diff} />
        </div>
      )}
    </section>
  );
}

interface DiffViewerProps {
  fileDiffs?: readonly FileDiff[];
  undoManifest?: readonly { path?: string; baseline?: unknown }[];
  selectionBlockIdPrefix?: string;
}

/**
 * Files without a count add 0 to the total.
 */
const sum = (diffs: readonly FileDiff[], count: 'additions' | 'deletions') =>
  diffs.reduce((total, diff) => total + (diff[count] ?? 0), 0);

/** Shows the changes of several files. */
export function DiffViewer({
  fileDiffs = [],
  undoManifest = [],
  selectionBlockIdPrefix,
}: DiffViewerProps) {
  // Calculated from all patches together and passed down as a CSS variable, so that the sections
  // can share one width for their line numbers. It comes before the early return because it is a
  // hook.
  const digits = useMemo(
    () => countPatchLineNumberDigits(fileDiffs.map(({ patch }) => patch)),
    [fileDiffs],
  );
  if (fileDiffs.length === 0) return null;
  return (
    <div className="diff-viewer" style={{ '--list-digits': digits } as React.CSSProperties}>
      <div className="diff-viewer__summary">
        <span className="trace-row__node">
          <Icon icon={PencilLine} size={16} />
        </span>
        {fileDiffs.length} file{fileDiffs.length === 1 ? '' : 's'} changed
        <DiffStat additions={sum(fileDiffs, 'additions')} deletions={sum(fileDiffs, 'deletions')} />
      </div>
      {fileDiffs.map((diff) => (
        <FileDiffSection
          key={diff.path}
          diff={diff}
          baseline={undoManifest.find(({ path }) => path === diff.path)?.baseline}
          selectionBlockId={
            selectionBlockIdPrefix ? `${selectionBlockIdPrefix}:${diff.path}` : undefined
          }
        />
      ))}
    </div>
  );
}
