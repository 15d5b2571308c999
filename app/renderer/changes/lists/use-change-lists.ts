import { useEffect, useRef, useSyncExternalStore } from 'react';
import type { GitActionView } from '../../../features/project-source/contract/git-actions';
import { createFileChangeBatcher, type FileChangeBatch } from '../source/batch-file-changes';
import {
  type CheckoutChanges,
  changeLists,
  checkoutKey,
  type ListedCheckout,
} from './change-lists';

interface ListingOptions {
  isActive: boolean;
  publishState: GitActionView['publishState'];
}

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

  // biome-ignore lint/correctness/useExhaustiveDependencies: `keys` identifies the checkouts
  useEffect(() => {
    if (!isActive) return;
    for (const checkout of checkouts) {
      if (checkoutKey(checkout) !== watched.current) void changeLists.refreshAll(checkout);
    }
  }, [keys, isActive, publishState]);

  // Also watches the files while the git state is unknown, for example during a rebase. When the state becomes known,
  // starts to watch again, because the first attempt may have failed.
  // biome-ignore lint/correctness/useExhaustiveDependencies: `firstKey` identifies the checkout
  useEffect(() => {
    if (!isActive || !firstKey || !first.source.watch) return;
    const batcher = createFileChangeBatcher(({ includesUnknown }: FileChangeBatch) => {
      if (includesUnknown) void changeLists.refreshAll(first);
      else void changeLists.refreshUncommitted(first);
    });
    const watching = first.source.watch(batcher.add);
    watching.then(
      () => {
        if (batcher.isStopped()) return;
        watched.current = firstKey;
        // Reads the lists again, because files may have changed before the watcher was ready.
        void changeLists.refreshAll(first);
      },
      () => {},
    );
    return () => {
      batcher.stop();
      watched.current = null;
      void watching.then((unwatch) => unwatch()).catch(() => {});
    };
  }, [firstKey, isActive, hasState]);

  return checkouts.map((checkout) => changeLists.find(checkout));
}
