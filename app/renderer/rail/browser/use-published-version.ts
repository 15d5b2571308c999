import { useSyncExternalStore } from 'react';
import type { BrowserTab } from '../../../features/browser-workspace/contract/browser-workspace';
import { getPublicUrl, isPublished } from '../../services/cloud/deployments/deployment-run';
import { usePublishing } from '../publishing/publishing-context';
import { isSameSite } from './same-site';

/** Returns the ID of the deployment that is live at the page's address, or null if there is none. */
export function usePublishedDeploymentId(tab: BrowserTab | undefined): string | null {
  const { deployments } = usePublishing();
  const { runs } = useSyncExternalStore(deployments.subscribe, deployments.getState);
  const live = runs.find(isPublished);
  return tab && live && isSameSite(tab.url, getPublicUrl(live) ?? '') ? live.id : null;
}
