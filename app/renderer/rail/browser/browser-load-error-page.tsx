/*
 * Draws the notice for a page that failed to load, with buttons to retry, to open the address
 * outside the app, or to send a repair prompt to the agent. The text is derived from a remembered
 * copy of the error, not directly from the prop. During a retry the parent is told when it begins
 * and ends, so that it keeps this component mounted although the tab reports no error.
 */
import { LoaderCircle } from 'lucide-react';
import { useState } from 'react';
import { Button, EmptyState, Icon } from '../../kit';
import { usePlatform } from '../../services/platform/platform-provider';
import {
  type BrowserLoadError,
  createPreviewRepairPrompt,
  describeBrowserLoadError,
  isLocalPreview,
} from './describe-load-error';

interface BrowserLoadErrorPageProps {
  error: BrowserLoadError;
  onRetry(): Promise<void>;
  onRetryingChange(isRetrying: boolean): void;
  onAskAgent(prompt: string): void;
}

const RETRYING = 'Trying again…';
const CHECKING = 'Checking whether the page is available.';

/** Shown in place of a page that couldn't be loaded. */
export function BrowserLoadErrorPage({
  error,
  onRetry,
  onRetryingChange,
  onAskAgent,
}: BrowserLoadErrorPageProps) {
  const { openExternal } = usePlatform();
  // Keeps the error visible while the page is loading again, because the tab contains no error during that time.
  const [shownError, setShownError] = useState(error);
  const isNew = error.code !== shownError.code || error.message !== shownError.message;
  // Setting state while rendering makes React render again at once with the new error. The second
  // condition skips the blank error of a reloading tab, which would otherwise wipe the notice's
  // text.
  if (isNew && (error.code || error.message)) setShownError(error);
  const [isRetrying, setIsRetrying] = useState(false);
  const [retryError, setRetryError] = useState<string | null>(null);

  async function retry() {
    setIsRetrying(true);
    // Must come before onRetry, because the tab's error can disappear as soon as the reload
    // begins.
    onRetryingChange(true);
    setRetryError(null);
    try {
      await onRetry();
    } catch (failure) {
      // The failure is kept rather than rethrown, so the lines below run after either outcome and
      // enable the button again.
      setRetryError((failure as Error).message || 'The page could not be retried.');
    }
    setIsRetrying(false);
    onRetryingChange(false);
  }

  const { title, description, diagnostic, opensOutside } = describeBrowserLoadError(shownError);
  // The outcome of a retry takes precedence over the diagnostic of the original error.
  const detail = retryError
    ? ` Retry failed: ${retryError}`
    : diagnostic && ` Technical detail: ${diagnostic}`;
  return (
    <div role="alert" aria-live="polite" className="browser-view__notice">
      <EmptyState
        kind="generic-error"
        title={isRetrying ? RETRYING : title}
        description={isRetrying ? CHECKING : description + (detail ?? '')}
        actions={
          <>
            {opensOutside && (
              <Button size="sm" onClick={() => openExternal(shownError.url)}>
                Open in system browser
              </Button>
            )}
            <Button
              variant={opensOutside ? 'outline' : 'default'}
              size="sm"
              disabled={isRetrying}
              disabledReason={CHECKING}
              onClick={retry}
            >
              {isRetrying && <Icon icon={LoaderCircle} size={14} className="is-spinning" />}
              {isRetrying ? RETRYING : 'Try again'}
            </Button>
            {isLocalPreview(shownError.url) && (
              <Button
                variant="outline"
                size="sm"
                disabled={isRetrying}
                onClick={() => onAskAgent(createPreviewRepairPrompt(shownError))}
              >
                Ask agent to fix
              </Button>
            )}
          </>
        }
      />
    </div>
  );
}
