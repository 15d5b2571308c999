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
  /** While nobody looks, nothing is read. */
  isActive: boolean;
  /** Another one says that something has changed. */
  publishState: GitActionView['publishState'];
}

/**
 * What has changed in these checkouts. What was seen last shows at once. The first one is watched:
 * a file that was changed before can change without any other news.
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
    // Before git has seen the folder there is nothing to be watched.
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
        // Something may have changed before the watch stood.
        void changeLists.refreshAll(first);
      },
      // Then the lists are read anew with the state of the checkout.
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
