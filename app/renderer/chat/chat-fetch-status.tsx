import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { DotMatrixSpinner, Skeleton } from '../kit';
import { isServiceOnThisComputer } from '../services/session/window-settings';
import './chat-fetch-status.css';

const SLOW_AFTER_MS = 4000;
const SLOW = 'This is taking longer than usual.';
/** The delay before placeholders are shown. Chats that load faster don't need them. */
const SKELETON_AFTER_MS = 150;

function subscribeToConnection(listener: () => void): () => void {
  window.addEventListener('online', listener);
  window.addEventListener('offline', listener);
  return () => {
    window.removeEventListener('online', listener);
    window.removeEventListener('offline', listener);
  };
}

/** For each visible loading message, the time at which the user began to wait, as returned by `performance.now`. */
const waits = new Set<number>();

/**
 * Returns how long the user had already been waiting when this loading message appeared. The wait may have started with
 * an earlier loading message.
 */
function usePreviousWait(): number {
  const [wait] = useState(() => {
    const now = performance.now();
    const since = Math.min(now, ...waits);
    return { since, before: now - since };
  });
  useLayoutEffect(() => {
    waits.add(wait.since);
    return () => void waits.delete(wait.since);
  }, [wait]);
  return wait.before;
}

function useSlownessHint(waited: number): string | null {
  const isOnline = useSyncExternalStore(subscribeToConnection, () => navigator.onLine);
  const [isSlow, setSlow] = useState(waited >= SLOW_AFTER_MS);
  useEffect(() => {
    const timer = setTimeout(() => setSlow(true), SLOW_AFTER_MS - waited);
    return () => clearTimeout(timer);
  }, [waited]);
  if (isServiceOnThisComputer) return isSlow ? SLOW : null;
  if (!isOnline) return 'You appear to be offline. Check your connection.';
  return isSlow ? `${SLOW} Your connection may be slow.` : null;
}

/** The widths of the lines in the placeholder, which looks like an answer, a prompt and another answer. */
const PLACEHOLDER_TURNS = [
  ['32%', '92%', '58%'],
  ['74%', '46%'],
  ['28%', '66%'],
];

const PlaceholderTranscript = ({ waited }: { waited: number }) => (
  <div
    className="chat-loading-skeleton__turns"
    style={{ animationDelay: `${SKELETON_AFTER_MS - waited}ms` }}
    aria-hidden="true"
  >
    {PLACEHOLDER_TURNS.map((widths) => (
      <div key={widths[0]}>
        {widths.map((width) => (
          <Skeleton key={width} style={{ width }} />
        ))}
      </div>
    ))}
  </div>
);

/** Shows that the messages of a chat are being loaded. */
export function ChatFetchStatus({
  showSkeleton = false,
  isFetched = false,
}: {
  showSkeleton?: boolean;
  /** Whether the messages have been loaded, and only have to be laid out. */
  isFetched?: boolean;
}) {
  const fetching = showSkeleton ? 'Fetching this chat' : 'Fetching latest messages';
  const waited = usePreviousWait();
  const hint = useSlownessHint(waited);
  return (
    <div
      role="status"
      aria-label={isFetched ? 'Positioning conversation' : fetching}
      className={showSkeleton ? 'chat-loading-skeleton' : 'chat-fetch-status'}
    >
      <p className="chat-fetch-status__row">
        <DotMatrixSpinner size={14} />
        {isFetched ? 'Preparing this chat' : fetching}…
        {hint && <span className="chat-fetch-status__hint"> {hint}</span>}
      </p>
      {showSkeleton && <PlaceholderTranscript waited={waited} />}
    </div>
  );
}
