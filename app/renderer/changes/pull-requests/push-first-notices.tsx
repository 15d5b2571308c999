import type { GitActionView } from '../../../features/project-source/contract/git-actions';
import { ErrorBanner } from '../../kit';

interface MissingPush {
  operation: 'push' | 'push-base';
  tone: 'info' | 'warning';
  title: string;
  description: string;
  button: string;
}

/** Returns the branches that must be pushed before a pull request can be created, with explanations for the user. */
function findMissingPushes(view: GitActionView): MissingPush[] {
  const missing: MissingPush[] = [];
  if (view.unpushedBase) {
    const { branch, commitCount, isMissing } = view.unpushedBase;
    const commits = commitCount === 1 ? 'a commit' : `${commitCount} commits`;
    missing.push({
      operation: 'push-base',
      tone: 'warning',
      title:
        commitCount > 0
          ? `Your branch ${branch} has ${commits} not yet pushed to GitHub`
          : `The branch ${branch} isn’t on GitHub yet`,
      description: isMissing
        ? `Push ${branch} first. Otherwise, this chat’s pull request goes to the main branch.`
        : `Push ${branch} first. Otherwise, this chat’s pull request may include your unpushed commits, and your project folder can’t be updated after the merge.`,
      button: `Push ${branch} first`,
    });
  }
  // Pull requests can only be created on this git host's website, so the user must push the branch first.
  if (view.needsPushForPr) {
    const { hasChanges, areChangesKeptUncommitted } = view.publishState ?? {};
    missing.push({
      operation: 'push',
      tone: 'info',
      title: 'Create the pull request on the website that hosts this repository',
      description: 'Push this chat’s branch first.',
      button: hasChanges && !areChangesKeptUncommitted ? 'Commit and push' : 'Push branch',
    });
  }
  return missing;
}

interface PushRequiredNoticesProps {
  view: GitActionView;
  /** The action that is currently running in the checkout. */
  running: string | null;
  onPush(operation: MissingPush['operation']): void;
}

/** Shows which branches must be pushed before a pull request can be created, each with a button that pushes it. */
export function PushRequiredNotices({ view, running, onPush }: PushRequiredNoticesProps) {
  return findMissingPushes(view).map(({ operation, button, ...texts }) => (
    <ErrorBanner
      key={operation}
      {...texts}
      action={{
        label: running === operation ? 'Pushing…' : button,
        onClick: () => onPush(operation),
        disabled: running !== null,
        variant: 'secondary',
        size: 'sm',
      }}
    />
  ));
}
