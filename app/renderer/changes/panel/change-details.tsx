import { GitBranch } from 'lucide-react';
import { type ReactNode, useMemo } from 'react';
import type { GitOperation } from '../../../features/project-source/contract/git-actions';
import { Button, ErrorBanner, Icon } from '../../kit';
import {
  type CommittedChangeSet,
  committedEntries,
  countChangedPaths,
  type LocalChangeSet,
  uncommittedEntries,
} from '../lists/change-sets';
import type { ChangeSource } from '../source/change-source';
import { ChangedFileBrowser } from './changed-file-browser';
import { counted } from './counted';

interface DetailHeaderProps {
  title: string;
  branch: string | null;
  count: string;
  children?: ReactNode;
}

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

type CommitOperation = Extract<GitOperation, 'commit' | 'commit-staged'>;

export interface CommitControl {
  disabled: boolean;
  disabledReason?: string;
  /** What is under way. */
  running: GitOperation | null;
  run(operation: CommitOperation): void;
}

/** Only while something is staged and something else is not do the two differ. */
const commitsOf = ({
  staged,
  unstaged,
  untracked,
}: LocalChangeSet): [CommitOperation, string][] => [
  ...(staged.length > 0 && unstaged.length + untracked.length > 0
    ? [['commit-staged', 'Commit staged'] as [CommitOperation, string]]
    : []),
  ['commit', 'Commit changes'],
];

interface UncommittedChangesDetailProps {
  changes: LocalChangeSet;
  branch: string | null;
  source: ChangeSource;
  /** Absent where nothing can be committed from here. */
  commit?: CommitControl;
}

/** What is not committed, file by file, and the way to commit it. */
export function UncommittedChangesDetail(props: UncommittedChangesDetailProps) {
  const { changes, branch, source, commit } = props;
  const { conflicted } = changes;
  const hasConflicts = conflicted.length > 0;
  const files = useMemo(() => uncommittedEntries(changes), [changes]);
  return (
    <>
      <DetailHeader
        title="Uncommitted changes"
        branch={branch}
        count={counted(countChangedPaths(changes), 'file')}
      >
        {commit && (
          <div className="changes__commits">
            {commitsOf(changes).map(([operation, label]) => (
              <Button
                key={operation}
                variant="outline"
                size="sm"
                disabled={commit.disabled || commit.running !== null || hasConflicts}
                disabledReason={
                  hasConflicts
                    ? 'Resolve the merge conflicts before committing.'
                    : commit.disabledReason
                }
                onClick={() => commit.run(operation)}
              >
                {commit.running === operation ? 'Committing…' : label}
              </Button>
            ))}
          </div>
        )}
      </DetailHeader>
      {hasConflicts && (
        <ErrorBanner
          tone="warning"
          title={`${counted(conflicted.length, 'file')} ${conflicted.length === 1 ? 'has' : 'have'} merge conflicts`}
          description={conflicted.join(', ')}
        />
      )}
      <ChangedFileBrowser files={files} source={source} />
    </>
  );
}

interface CommittedChangesDetailProps {
  changes: CommittedChangeSet;
  branch: string | null;
  source: ChangeSource;
}

/** What the branch's own commits have changed, file by file. */
export function CommittedChangesDetail({ changes, branch, source }: CommittedChangesDetailProps) {
  const files = useMemo(() => committedEntries(changes), [changes]);
  return (
    <>
      <DetailHeader
        title="Committed changes"
        branch={branch}
        count={counted(changes.commitCount, 'commit')}
      />
      <ChangedFileBrowser files={files} source={source} />
      {files.length === 0 && (
        <p className="changes__note">These commits have no net file changes.</p>
      )}
    </>
  );
}
