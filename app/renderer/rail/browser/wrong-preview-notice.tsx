import {
  isPortConflict,
  PREVIEW_CHAT_CONFLICT,
} from '../../../features/browser-workspace/contract/previews';
import { ErrorBanner } from '../../kit';
import { useBrowser } from '../panel-tabs-context';
import { getPreviewUrl, isStoppedPreview } from './browser-workspace-controller';
import { isSameSite } from './same-site';
import type { useTabRequest } from './use-tab-request';

interface WrongPreviewNoticeProps {
  /** The URL of the page on screen. */
  url: string;
  attempt: ReturnType<typeof useTabRequest>['attempt'];
}

/**
 * Warns that the page may not belong to the chat's own preview, because another program or another chat's preview uses
 * its port.
 */
export function WrongPreviewNotice({ url, attempt }: WrongPreviewNoticeProps) {
  const { view, startPreview } = useBrowser();
  const { previewRuntime, isPreviewReplaced } = view.workspace ?? {};
  const lastError = previewRuntime?.lastError;
  if (lastError === PREVIEW_CHAT_CONFLICT && isSameSite(url, getPreviewUrl(view) ?? '')) {
    return (
      <ErrorBanner
        tone="warning"
        title="This page may show another chat’s data"
        description="The preview of another chat uses a port that this one needs too, such as for an API. Stop that one, then start this one again."
      />
    );
  }
  const hasConflict = isPortConflict(lastError);
  if (!(hasConflict || isPreviewReplaced) || !isStoppedPreview(view, url)) return null;
  const holder =
    lastError === PREVIEW_CHAT_CONFLICT ? 'The preview of another chat' : 'Another program';
  return (
    <ErrorBanner
      tone="warning"
      title="This page is not your chat’s preview"
      description={
        hasConflict
          ? `${holder} uses its port. Stop that one, then try again.`
          : 'The preview of another chat answers here now. Start your own to see it.'
      }
      action={{
        label: hasConflict ? 'Try again' : 'Start preview',
        variant: 'secondary',
        size: 'sm',
        onClick: () => void attempt(startPreview()),
      }}
    />
  );
}
