import { PREVIEW_PORT_CONFLICT } from '../../../features/browser-workspace/contract/previews';
import { ErrorBanner } from '../../kit';
import { useBrowser } from '../panel-tabs-context';
import { isStoppedPreview } from './browser-workspace-controller';
import type { useAttempt } from './use-attempt';

interface ForeignPageNoticeProps {
  /** Of the page on screen. */
  url: string;
  attempt: ReturnType<typeof useAttempt>['attempt'];
}

/** The project's app could not start, and what answers at its address is easily taken for it. */
export function ForeignPageNotice({ url, attempt }: ForeignPageNoticeProps) {
  const { view, startPreview } = useBrowser();
  const hasConflict = view.workspace?.previewRuntime?.lastError === PREVIEW_PORT_CONFLICT;
  if (!hasConflict || !isStoppedPreview(view, url)) return null;
  return (
    <ErrorBanner
      tone="warning"
      title="This page is not your chat’s preview"
      description="Another program, such as the preview of another chat, uses its port. Stop that one, then try again."
      action={{
        label: 'Try again',
        variant: 'secondary',
        size: 'sm',
        onClick: () => void attempt(startPreview()),
      }}
    />
  );
}
