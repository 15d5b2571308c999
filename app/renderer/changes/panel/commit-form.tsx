import type { GitOperation } from '../../../features/project-source/contract/git-actions';
import { Button } from '../../kit';
import { type CommitMessage, CommitMessageField } from '../git-context/commit-message-field';
import type { LocalChangeSet } from '../lists/change-sets';

type CommitOperation = Extract<GitOperation, 'commit' | 'commit-staged'>;

export interface CommitControl extends CommitMessage {
  disabled: boolean;
  disabledReason?: string;
  /** The action that is currently running. */
  running: GitOperation | null;
  run(operation: CommitOperation): void;
}

/** Returns the buttons of the form. "Commit staged" is only offered if there are also unstaged changes. */
const getCommitOptions = ({
  staged,
  unstaged,
  untracked,
}: LocalChangeSet): [CommitOperation, string][] => [
  ...(staged.length > 0 && unstaged.length + untracked.length > 0
    ? [['commit-staged', 'Commit staged'] as [CommitOperation, string]]
    : []),
  ['commit', 'Commit changes'],
];

interface CommitFormProps {
  changes: LocalChangeSet;
  commit: CommitControl;
}

/**
 * Shows the field for the commit message, and a button that commits all changes. If only some changes are staged, a
 * second button commits only the staged changes.
 */
export function CommitForm({ changes, commit }: CommitFormProps) {
  const { disabled, disabledReason, message, running, run, setMessage } = commit;
  const hasConflicts = changes.conflicted.length > 0;
  const commits = getCommitOptions(changes);
  const isDisabled = disabled || running !== null || hasConflicts;
  return (
    <form
      className="changes__commit"
      onSubmit={(event) => {
        event.preventDefault();
        // The Enter key only commits if there is a single button. If there are two, the user has to click on one of
        // them.
        if (commits.length === 1 && !isDisabled) run('commit');
      }}
    >
      <CommitMessageField {...{ message, setMessage }} disabled={running !== null} />
      <div className="changes__commits">
        {commits.map(([operation, label]) => (
          <Button
            key={operation}
            variant="outline"
            size="sm"
            disabled={isDisabled}
            disabledReason={
              hasConflicts ? 'Resolve the merge conflicts before committing.' : disabledReason
            }
            onClick={() => run(operation)}
          >
            {running === operation ? 'Committing…' : label}
          </Button>
        ))}
      </div>
    </form>
  );
}
