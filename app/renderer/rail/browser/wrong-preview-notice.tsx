/*
 * Turns the state of the chat's preview into at most one of two warnings. The first concerns a
 * page at the preview's own address whose other port is contested; the second concerns a page that
 * isn't the chat's preview at all, and offers to start it. The order matters, since the first case
 * returns before the second is considered.
 */
import {
  isPortConflict,
  PREVIEW_CHAT_CONFLICT,
} from '../../../features/browser-workspace/contract/previews';
import { ErrorBanner } from '../../kit';
import { useSidePanelBrowser } from '../panel-tabs-context';
import { getPreviewUrl, isStoppedPreview } from './browser-workspace-controller';
import { isSameSite } from './same-site';
import type { useBrowserTabActionStatus } from './use-tab-request';

interface PreviewPortConflictNoticeProps {
  /** The URL of the page on screen. */
  url: string;
  trackRequest: ReturnType<typeof useBrowserTabActionStatus>['trackRequest'];
}

/**
 * Warns that the page may not belong to the chat's own preview, because another program or another chat's preview is
 * using the same port.
 */
export function PreviewPortConflictNotice({ url, trackRequest }: PreviewPortConflictNoticeProps) {
  const { view, startPreview } = useSidePanelBrowser();
  // Without a workspace both values are undefined, so neither warning appears.
  const { previewRuntime, isPreviewReplaced } = view.workspace ?? {};
  const lastError = previewRuntime?.lastError;
  const isOtherChatUsingPort = lastError === PREVIEW_CHAT_CONFLICT;
  if (isOtherChatUsingPort && isSameSite(url, getPreviewUrl(view) ?? '')) {
    return (
      <ErrorBanner
        tone="warning"
        title="This chat’s preview may show another chat’s data"
        description="Another chat’s preview is using a port that this preview also needs, for example for an API. Stop the other preview, then restart this one."
      />
    );
  }
  const hasConflict = isPortConflict(lastError);
  // A port can be lost in two ways: the start failed with a conflict, or another preview has
  // replaced this one. Only the first has an error to report, so `hasConflict` also picks the
  // description and the button's label.
  const isPortTaken = hasConflict || isPreviewReplaced;
  if (!isPortTaken || !isStoppedPreview(view, url)) return null;
  const portOwner = isOtherChatUsingPort ? 'another chat’s preview' : 'another program';
  return (
    <ErrorBanner
      tone="warning"
      title="This page doesn’t show your chat’s version of the app"
      description={
        hasConflict
          ? `The port is in use by ${portOwner}. Stop it, then try again.`
          : 'Another chat’s preview now uses this address. Start your chat’s own preview to see it.'
      }
      action={{
        label: hasConflict ? 'Try again' : 'Start preview',
        variant: 'secondary',
        size: 'sm',
        // The promise can be dropped, because `trackRequest` catches a rejection and keeps its
        // message as the error.
        onClick: () => void trackRequest(startPreview()),
      }}
    />
  );
}
