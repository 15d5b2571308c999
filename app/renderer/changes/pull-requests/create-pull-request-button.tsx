import { GitPullRequestCreate } from 'lucide-react';
import type { GitActionView } from '../../../features/project-source/contract/git-actions';
import { BusyRing } from '../../identity/busy-ring';
import { Button, Icon, ShortcutTooltip } from '../../kit';

interface CreatePullRequestButtonProps {
  view: GitActionView;
  /** Whether the pull request is being created. */
  isCreating: boolean;
  /** Whether any git action is running in the checkout. */
  isBusy: boolean;
  onCreate(): void;
}

/** The button that creates a pull request from the chat's changes. */
export function CreatePullRequestButton({
  view: { createPrDisabled, createPrDisabledReason },
  isCreating,
  isBusy,
  onCreate,
}: CreatePullRequestButtonProps) {
  return (
    <ShortcutTooltip label="Review this chat's changes, then merge them into the project.">
      <Button
        variant="outline"
        size="sm"
        className="changes__create"
        aria-busy={isCreating}
        disabled={createPrDisabled || isBusy}
        disabledReason={createPrDisabled ? createPrDisabledReason : undefined}
        onClick={onCreate}
      >
        {isCreating ? <BusyRing /> : <Icon icon={GitPullRequestCreate} size={14} />}
        {isCreating ? 'Creating…' : 'Create pull request'}
      </Button>
    </ShortcutTooltip>
  );
}
