import { Check, FilePen, GitCommitHorizontal, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { Icon, type IconGlyph, Skeleton } from '../../kit';
import { formatCount } from '../../kit/format-count';
import {
  type CommittedChangeSet,
  countChangedPaths,
  type LocalChangeSet,
} from '../lists/change-sets';

interface ChangeRowProps {
  icon: IconGlyph;
  title: string;
  /** The full text for screen readers. */
  label: string;
  /** The worktree's label, or null if the chat has only one checkout. */
  sectionLabel: string | null;
  onSelect(): void;
  children: ReactNode;
}

/** A clickable row in the list of a chat's changes, such as the row for uncommitted changes. */
function ChangeRow({ icon, title, label, sectionLabel, onSelect, children }: ChangeRowProps) {
  return (
    <button
      type="button"
      className="change-row"
      aria-label={sectionLabel ? `${sectionLabel}: ${label}` : label}
      onClick={onSelect}
    >
      <Icon icon={icon} size={16} />
      <span className="change-row__title">{title}</span>
      <span className="change-row__meta">{children}</span>
    </button>
  );
}

type RowPlace = Pick<ChangeRowProps, 'sectionLabel' | 'onSelect'> & { branch: string | null };

/** Shows how many files of a checkout are staged, unstaged, untracked or have conflicts. A click opens them. */
export function UncommittedChangesRow({
  changes,
  branch,
  ...place
}: RowPlace & { changes: LocalChangeSet }) {
  const { staged, unstaged, untracked, conflicted } = changes;
  const summary = Object.entries({ staged, unstaged, untracked })
    .filter(([_name, files]) => files.length > 0)
    .map(([name, files]) => `${files.length.toLocaleString()} ${name}`)
    .join(' · ');
  return (
    <ChangeRow
      icon={FilePen}
      title="Uncommitted changes"
      label={`Uncommitted changes: ${formatCount(countChangedPaths(changes), 'file')}`}
      {...place}
    >
      {conflicted.length > 0 && (
        <span className="change-row__conflicts">{formatCount(conflicted.length, 'conflict')}</span>
      )}
      {summary || branch || 'Working tree'}
    </ChangeRow>
  );
}

/** Shows how many commits a branch adds. A click opens their changes. */
export function CommittedChangesRow({
  changes,
  branch,
  ...place
}: RowPlace & { changes: CommittedChangeSet }) {
  return (
    <ChangeRow
      icon={GitCommitHorizontal}
      title="Committed changes"
      label="Committed changes"
      {...place}
    >
      {formatCount(changes.commitCount, 'commit')}
      {branch && (
        <span title={branch} className="change-row__branch">
          {branch}
        </span>
      )}
    </ChangeRow>
  );
}

interface ChangesStatusRowProps {
  kind: 'loading' | 'clean' | 'error';
  title: string;
  description: string | null;
}

export function ChangesStatusRow({ kind, title, description }: ChangesStatusRowProps) {
  return (
    <div role={kind === 'error' ? 'alert' : undefined} className={`change-row change-row--${kind}`}>
      {kind === 'loading' ? (
        <Skeleton className="change-row__loading" />
      ) : (
        <Icon icon={kind === 'clean' ? Check : X} size={16} />
      )}
      <span className="change-row__title">{title}</span>
      {description && <span className="change-row__meta">{description}</span>}
    </div>
  );
}
