import { ErrorBanner } from '../../kit';

interface PushFirstNoticeProps {
  isPushing: boolean;
  /** Something else is under way in the checkout. */
  isBusy: boolean;
  onPush(): void;
}

/** For repositories whose pull requests are created on another host's own pages. */
export function PushFirstNotice({ isPushing, isBusy, onPush }: PushFirstNoticeProps) {
  return (
    <ErrorBanner
      tone="info"
      title="Create pull requests where this repository is hosted"
      description="This chat’s branch must be pushed there first."
      action={{
        label: isPushing ? 'Pushing…' : 'Push branch',
        onClick: onPush,
        disabled: isBusy,
        variant: 'secondary',
        size: 'sm',
      }}
    />
  );
}
