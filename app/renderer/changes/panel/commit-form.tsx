import type { GitOperation } from '../../../features/project-source/contract/git-actions';
import { Button, Input } from '../../kit';
import type { LocalChangeSet } from '../lists/change-sets';

type CommitOperation = Extract<GitOperation, 'commit' | 'commit-staged'>;

export interface CommitControl {
  disabled: boolean;
  disabledReason?: string;
  /** What is under way. */
  running: GitOperation | null;
  /** The user's own words for the commit. */
  message: string;
  setMessage(message: string): void;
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

interface CommitFormProps {
  changes: LocalChangeSet;
  commit: CommitControl;
}

/** What the commit is to be called, and the ways to make it. */
export function CommitForm({ changes, commit }: CommitFormProps) {
  const { disabled, disabledReason, message, running, run, setMessage } = commit;
  const hasConflicts = changes.conflicted.length > 0;
  const commits = commitsOf(changes);
  const isDisabled = disabled || running !== null || hasConflicts;
  return (
    <form
      className="changes__commit"
      onSubmit={(event) => {
        event.preventDefault();
        const [[operation] = ['commit'] as const, other] = commits;
        // With two ways, the user says which.
        if (!other && !isDisabled) run(operation);
      }}
    >
      <Input
        aria-label="Describe this commit"
        placeholder="Commit message, or leave it to the model"
        value={message}
        disabled={running !== null}
        onChange={(event) => setMessage(event.target.value)}
      />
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
