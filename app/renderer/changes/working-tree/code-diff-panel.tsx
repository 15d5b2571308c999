/*
 * Shows the changed files of a checkout with search, stage and revert, or a notice if there are
 * none to list. `CodeDiffPanel` picks the place and mounts a separate `OpenDiffPanel` for each
 * one. That component takes its diff and actions from `useWorkingTreeDiff` and passes them to the
 * header and the file list. A revert that needs confirmation is first held in state, and only runs
 * once the dialog is confirmed.
 */
import {
  type Ref,
  useCallback,
  useDeferredValue,
  useImperativeHandle,
  useMemo,
  useState,
} from 'react';
import { ConfirmDialog, DotMatrixSpinner, EmptyState, ErrorBanner } from '../../kit';
import { useLastNonNullValue } from '../../kit/use-last-value';
import { useLatest } from '../../kit/use-latest';
import { DiffFileList } from './diff-file-list';
import { DiffPanelHeader } from './diff-panel-header';
import { createRevertConfirmation } from './revert-question';
import { findMatches } from './search-matches';
import { useNonBlockingComputation } from './use-pausable-work';
import {
  useWorkingTreeDiff,
  type WorkingTreeDiffState,
  type WorkingTreePlace,
} from './use-working-tree-diff';
import { joinWorkingTreeDiff, type WorkingTreeDiffFile } from './working-tree-diff';
import './code-diff-panel.css';

export interface CodeDiffPanelHandle {
  copy(): Promise<void>;
  download(): void;
}

export interface CodeDiffPanelProps extends WorkingTreePlace {
  ref?: Ref<CodeDiffPanelHandle>;
}

function saveAsFile(text: string): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([text], { type: 'text/plain' }));
  link.download = 'changes.diff';
  link.click();
  URL.revokeObjectURL(link.href);
}

/** Shown instead of the files if there are none. */
function DiffNotice({ tree }: { tree: WorkingTreeDiffState }) {
  // The order of these checks matters: a missing repository or a failed load may also leave `diff`
  // empty, and would otherwise look like endless loading.
  const { diff, isNotARepo, loadError, mode, load } = tree;
  if (isNotARepo) {
    return (
      <EmptyState
        kind="diff"
        title="Not a Git repository."
        description="Initialise git to view diffs here."
      />
    );
  }
  if (loadError) {
    return (
      <ErrorBanner title={loadError} action={{ label: 'Retry', onClick: () => void load() }} />
    );
  }
  if (!diff) {
    return (
      <p className="diff-panel__loading" role="status">
        <DotMatrixSpinner size={16} />
        Loading diff…
      </p>
    );
  }
  // Text that yielded no files is shown as it is, rather than claiming that there are no changes.
  if (diff.rawFallback?.trim()) return <pre className="diff-panel__raw">{diff.rawFallback}</pre>;
  return mode === 'staged' ? (
    <EmptyState
      kind="diff"
      title="No staged changes"
      description="Stage your changes to review them here."
    />
  ) : (
    <EmptyState
      kind="diff"
      title="No changes in the working tree"
      description="Your working tree is clean. File changes will appear here."
    />
  );
}

function OpenDiffPanel({ ref, ...place }: CodeDiffPanelProps) {
  const tree = useWorkingTreeDiff(place);
  const { diff, isRefreshing, actionError } = tree;
  const files = diff?.files ?? [];
  const [query, setQuery] = useState('');
  // Deferred, so that typing stays responsive while the matches and highlighted rows catch up.
  const searched = useDeferredValue(query).trim();
  // Gets a new identity only when the diff or the query changes, so that the computation isn't
  // given new work on every render.
  const search = useCallback(() => findMatches(diff?.files ?? [], searched), [diff, searched]);
  const { result: matches } = useNonBlockingComputation(search);
  const matchCount = matches?.count ?? 0;

  /** The file that the confirmation dialog offers to revert. */
  const [reverted, setReverted] = useState<WorkingTreeDiffFile | null>(null);
  // Keeps the last file after `reverted` is cleared, so the dialog still has its text when `open`
  // becomes false.
  const shownFile = useLastNonNullValue(reverted);
  const question = shownFile && createRevertConfirmation(shownFile, tree.mode);

  const latest = useLatest(tree);
  // Keeps the same object across renders, so the file list doesn't see new props each time. The
  // methods call `latest()` to use the current tree instead of the one from the first render.
  const actions = useMemo(
    () => ({
      toggleCollapse: (path: string) => latest().toggleCollapse(path),
      runFileAction(file: WorkingTreeDiffFile, action: 'stage' | 'revert') {
        const tree = latest();
        // Without a question to ask, a revert runs at once, just like staging.
        if (action === 'revert' && createRevertConfirmation(file, tree.mode)) setReverted(file);
        else void tree.runFileAction(file, action);
      },
    }),
    [latest],
  );
  // Has no dependency list, so the handle is renewed after each render and copies or saves the
  // current diff. With an empty diff, both methods do nothing.
  useImperativeHandle(ref, () => {
    const text = () => (diff ? joinWorkingTreeDiff(diff) : '');
    return {
      async copy() {
        if (text()) await navigator.clipboard.writeText(text());
      },
      download() {
        if (text()) saveAsFile(text());
      },
    };
  });

  return (
    <div className="diff-panel">
      <DiffPanelHeader {...tree} {...{ files, query, matchCount }} onQueryChange={setQuery} />
      {actionError && <ErrorBanner title={actionError} onDismiss={tree.dismissActionError} />}
      {isRefreshing && diff && (
        <p className="diff-panel__refreshing" role="status">
          Refreshing…
        </p>
      )}
      {files.length > 0 ? (
        <DiffFileList {...tree} {...{ files, searched, matches, actions }} />
      ) : (
        <DiffNotice tree={tree} />
      )}
      {question && (
        <ConfirmDialog
          open={reverted !== null}
          {...question}
          onCancel={() => setReverted(null)}
          onConfirm={() => {
            setReverted(null);
            // `reverted` is still the file here, because setting the state to null only affects
            // the next render.
            if (reverted) void tree.runFileAction(reverted, 'revert');
          }}
        />
      )}
    </div>
  );
}

export function CodeDiffPanel(props: CodeDiffPanelProps) {
  const { projectPath, remoteConversationId } = props;
  if (!projectPath && !remoteConversationId) {
    return (
      <p className="right-rail__empty">
        No active project. Diff requires a checked-out repository.
      </p>
    );
  }
  // A new key remounts the panel, so the query, an open dialog and the loaded diff don't carry
  // over to another place. The JSON array keeps the two values apart: `["a",null]` differs from
  // `[null,"a"]`.
  return <OpenDiffPanel key={JSON.stringify([projectPath, remoteConversationId])} {...props} />;
}
