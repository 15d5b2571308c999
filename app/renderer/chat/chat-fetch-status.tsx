import { useEffect, useState, useSyncExternalStore } from 'react';
import { DotMatrixSpinner, Skeleton } from '../kit';
import './chat-fetch-status.css';

const SLOW_AFTER_MS = 4000;

function subscribeToConnection(listener: () => void): () => void {
  window.addEventListener('online', listener);
  window.addEventListener('offline', listener);
  return () => {
    window.removeEventListener('online', listener);
    window.removeEventListener('offline', listener);
  };
}

function useHint(): string | null {
  const isOnline = useSyncExternalStore(subscribeToConnection, () => navigator.onLine);
  const [isSlow, setSlow] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setSlow(true), SLOW_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);
  if (!isOnline) return 'You appear to be offline. Check your connection.';
  return isSlow ? 'This is taking longer than usual. Your connection may be slow.' : null;
}

/** Where the words of an answer, a prompt and another answer will stand. */
const GHOST_TURNS = [
  ['32%', '92%', '58%'],
  ['74%', '46%'],
  ['28%', '66%'],
];

const GhostTranscript = () => (
  <div className="chat-loading-skeleton__turns" aria-hidden="true">
    {GHOST_TURNS.map((widths) => (
      <div key={widths[0]}>
        {widths.map((width) => (
          <Skeleton key={width} style={{ width }} />
        ))}
      </div>
    ))}
  </div>
);

/** Says that the messages of a chat are on their way. */
export function ChatFetchStatus({ showSkeleton = false }: { showSkeleton?: boolean }) {
  const label = showSkeleton ? 'Fetching this chat' : 'Fetching latest messages';
  const hint = useHint();
  return (
    <div
      role="status"
      aria-label={label}
      className={showSkeleton ? 'chat-loading-skeleton' : 'chat-fetch-status'}
    >
      <p className="chat-fetch-status__row">
        <DotMatrixSpinner size={14} />
        {label}…
      </p>
      {hint && <p className="chat-fetch-status__hint">{hint}</p>}
      {showSkeleton && <GhostTranscript />}
    </div>
  );
}
