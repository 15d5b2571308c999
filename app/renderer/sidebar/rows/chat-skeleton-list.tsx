/*
 * Shows placeholder rows with two bars each while chats are loading.
 */
import { Skeleton } from '../../kit';

/**
 * The title widths are also the React keys, so they must differ. A `count` above 3 still gives 3
 * rows.
 */
const WIDTHS = [
  ['62%', '84%'],
  ['78%', '70%'],
  ['54%', '80%'],
] as const;

export function ChatSkeletonList({ count = 3 }: { count?: number }) {
  return (
    <div role="status" aria-label="Loading chats">
      {WIDTHS.slice(0, count).map(([title, preview]) => (
        <div key={title} className="chat-ghost">
          <Skeleton style={{ width: title }} />
          <Skeleton style={{ width: preview }} />
        </div>
      ))}
    </div>
  );
}
