import { useEffect, useRef, useSyncExternalStore } from 'react';
import type { GitActionView } from '../../../features/project-source/contract/git-actions';
import { type ChangeNews, gatherChangeNews } from '../source/gather-change-news';
import {
  type CheckoutChanges,
  changeLists,
  checkoutKey,
  type ListedCheckout,
} from './change-lists';

interface ListingOptions {
  /** Whether the lists are visible. Otherwise nothing is read. */
  isActive: boolean;
  /** A new object whenever something in the checkout has changed. */
  publishState: GitActionView['publishState'];
}

/**
 * Returns the changes in these checkouts. The last known ones are available immediately. The first checkout is also
 * watched, because a file that has already changed can change again without a new `publishState`.
 */
export function useChangeLists(
  checkouts: readonly ListedCheckout[],
  { isActive, publishState }: ListingOptions,
): CheckoutChanges[] {
  useSyncExternalStore(changeLists.subscribe, changeLists.getSnapshot);
  const keys = checkouts.map(checkoutKey).join('\n');
  const [first] = checkouts;
  const firstKey = first && checkoutKey(first);
  const hasState = publishState !== null;
  const watched = useRef<string | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the keys name the checkouts
  useEffect(() => {
    if (!isActive) return;
    for (const checkout of checkouts) {
      if (checkoutKey(checkout) !== watched.current) void changeLists.refreshAll(checkout);
    }
  }, [keys, isActive, publishState]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key names the checkout
  useEffect(() => {
    // There is nothing to watch until git has read the folder.
    if (!isActive || !firstKey || !hasState || !first.source.watch) return;
    const news = gatherChangeNews(({ isMore }: ChangeNews) => {
      if (isMore) void changeLists.refreshAll(first);
      else void changeLists.refreshUncommitted(first);
    });
    const watching = first.source.watch(news.add);
    watching.then(
      () => {
        if (news.isStopped()) return;
        watched.current = firstKey;
        // Something may have changed before the watcher was ready.
        void changeLists.refreshAll(first);
      },
      // Without a watcher, the lists are still read whenever `publishState` changes.
      () => {},
    );
    return () => {
      news.stop();
      watched.current = null;
      void watching.then((unwatch) => unwatch()).catch(() => {});
    };
  }, [firstKey, isActive, hasState]);

  return checkouts.map((checkout) => changeLists.find(checkout));
}
