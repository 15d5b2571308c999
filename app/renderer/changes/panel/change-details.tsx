/*
 * Draws the detail views for the two kinds of changes in a checkout. Both turn their change set
 * into a flat list of files, put a shared header with branch and count above it, and leave
 * selecting files and loading diffs to ChangedFileBrowser. The uncommitted view also warns about
 * merge conflicts and can hold the commit form, while the committed view counts commits instead of
 * files.
 */
import { GitBranch } from 'lucide-react';
import { type ReactNode, useMemo } from 'react';
import { ErrorBanner, Icon } from '../../kit';
import { formatCount } from '../../kit/format-count';
import {
  type CommittedChangeSet,
  countChangedPaths,
  type LocalChangeSet,
  listCommittedFiles,
  listUncommittedFiles,
} from '../lists/change-sets';
import type { ChangeSource } from '../source/change-source';
import { ChangedFileBrowser } from './changed-file-browser';
import { type CommitControl, CommitForm } from './commit-form';

interface DetailHeaderProps {
  title: string;
  branch: string | null;
  /**
   * Finished text with its unit, because one view counts files and the other commits.
   */
  count: string;
  children?: ReactNode;
}

/**
 * The dot belongs to the branch, so without a branch the line shows only the count. Screen readers
 * skip the dot.
 */
function DetailHeader({ title, branch, count, children }: DetailHeaderProps) {
  return (
    <header className="changes__header">
      <div>
        <h2>{title}</h2>
        <p>
          {branch && (
            <>
              <Icon icon={GitBranch} size={14} />
              <span className="changes__branch" title={branch}>
                {branch}
              </span>
              <span aria-hidden="true">·</span>
            </>
          )}
          {count}
        </p>
      </div>
      {children}
    </header>
  );
}

interface UncommittedChangesDetailProps {
  changes: LocalChangeSet;
  branch: string | null;
  source: ChangeSource;
  /** The commit form. Absent if the changes can't be committed here. */
  commit?: CommitControl;
}

/** Shows the uncommitted changes of a checkout by file, and the form to commit them. */
export function UncommittedChangesDetail(props: UncommittedChangesDetailProps) {
  const { changes, branch, source, commit } = props;
  const { conflicted } = changes;
  const hasConflicts = conflicted.length > 0;
  // Keeps the same array until the change set itself changes. ChangedFileList runs its scroll
  // correction whenever it gets a new array, so building one in each render would repeat that
  // work.
  const files = useMemo(() => listUncommittedFiles(changes), [changes]);
  return (
    <>
      <DetailHeader
        title="Uncommitted changes"
        branch={branch}
        count={formatCount(countChangedPaths(changes), 'file')}
      >
        {commit && <CommitForm changes={changes} commit={commit} />}
      </DetailHeader>
      {hasConflicts && (
        <ErrorBanner
          tone="warning"
          title={`${formatCount(conflicted.length, 'file')} ${conflicted.length === 1 ? 'has' : 'have'} merge conflicts`}
          description={conflicted.join(', ')}
        />
      )}
      <ChangedFileBrowser files={files} source={source} />
    </>
  );
}

interface CommittedChangesDetailProps {
  /**
   * The commit count and the files are shown independently: commits that cancel each other out
   * still count in the header, while the file list is empty.
   */
  changes: CommittedChangeSet;
  branch: string | null;
  source: ChangeSource;
}

/** Shows the changes in the branch's commits, grouped by file. */
export function CommittedChangesDetail({ changes, branch, source }: CommittedChangesDetailProps) {
  const files = useMemo(() => listCommittedFiles(changes), [changes]);
  return (
    <>
      <DetailHeader
        title="Committed changes"
        branch={branch}
        count={formatCount(changes.commitCount, 'commit')}
      />
      <ChangedFileBrowser files={files} source={source} />
      {files.length === 0 && (
        <p className="changes__note">These commits have no net file changes.</p>
      )}
    </>
  );
}
