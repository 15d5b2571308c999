import type { GitActionView } from '../../../features/project-source/contract/git-actions';
import { ErrorBanner } from '../../kit';

interface UnpushedBaseNoticeProps {
  view: GitActionView;
  isPushing: boolean;
  /** Something else is under way in the checkout. */
  isBusy: boolean;
  onPush(): void;
}

/** Says before a pull request is created what it would take along. */
export function UnpushedBaseNotice({
  view: { unpushedBase },
  isPushing,
  isBusy,
  onPush,
}: UnpushedBaseNoticeProps) {
  if (!unpushedBase) return null;
  const { branch, commitCount } = unpushedBase;
  const commits = commitCount === 1 ? 'a commit' : `${commitCount} commits`;
  return (
    <ErrorBanner
      tone="warning"
      title={`Your ${branch} has ${commits} that GitHub lacks`}
      description="This chat’s pull request may include your own work then, and your project folder can’t follow the merge."
      action={{
        label: isPushing ? 'Pushing…' : `Push ${branch} first`,
        onClick: onPush,
        disabled: isBusy,
        variant: 'secondary',
        size: 'sm',
      }}
    />
  );
}
