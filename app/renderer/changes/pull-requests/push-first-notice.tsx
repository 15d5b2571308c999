import type { GitActionView } from '../../../features/project-source/contract/git-actions';
import { ErrorBanner } from '../../kit';

interface PushFirstNoticeProps {
  view: GitActionView;
  isPushing: boolean;
  /** Something else is under way in the checkout. */
  isBusy: boolean;
  onPush(): void;
}

/** For repositories whose pull requests are created on another host's own pages. */
export function PushFirstNotice({ view, isPushing, isBusy, onPush }: PushFirstNoticeProps) {
  if (!view.needsPushForPr) return null;
  const action = view.publishState?.hasChanges ? 'Commit and push' : 'Push branch';
  return (
    <ErrorBanner
      tone="info"
      title="Create pull requests where this repository is hosted"
      description="This chat’s branch must be pushed there first."
      action={{
        label: isPushing ? 'Pushing…' : action,
        onClick: onPush,
        disabled: isBusy,
        variant: 'secondary',
        size: 'sm',
      }}
    />
  );
}
