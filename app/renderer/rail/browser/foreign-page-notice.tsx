/*
 * Shows a warning above a page when the chat's preview failed on a port conflict, and offers to
 * start the preview again.
 */
import {
  isPortConflict,
  PREVIEW_CHAT_CONFLICT,
} from '../../../features/browser-workspace/contract/previews';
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
  // Without a workspace or a preview runtime, the fallback object leaves lastError undefined
  // instead of making the destructuring throw.
  const { lastError } = view.workspace?.previewRuntime ?? {};
  if (!isPortConflict(lastError) || !isStoppedPreview(view, url)) return null;
  // Reached only for port conflicts, so an error other than the chat conflict means that some
  // other program holds the port.
  const who =
    lastError === PREVIEW_CHAT_CONFLICT ? 'The preview of another chat' : 'Another program';
  return (
    <ErrorBanner
      tone="warning"
      title="This page is not your chat’s preview"
      description={`${who} uses its port. Stop that one, then try again.`}
      action={{
        label: 'Try again',
        variant: 'secondary',
        size: 'sm',
        onClick: () => void attempt(startPreview()),
      }}
    />
  );
}
