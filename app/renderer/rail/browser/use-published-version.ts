import { useSyncExternalStore } from 'react';
import type { BrowserTab } from '../../../features/browser-workspace/contract/browser-workspace';
import { isPublished, publicUrlOf } from '../../services/cloud/deployments/deployment-run';
import { usePublishing } from '../publishing/publishing-context';
import { isSameSite } from './same-site';

/** Which version of the project's app is live where the page is; null for any other page. */
export function usePublishedVersion(page: BrowserTab | undefined): string | null {
  const { deployments } = usePublishing();
  const { runs } = useSyncExternalStore(deployments.subscribe, deployments.getState);
  const live = runs.find(isPublished);
  return page && live && isSameSite(page.url, publicUrlOf(live) ?? '') ? live.id : null;
}
