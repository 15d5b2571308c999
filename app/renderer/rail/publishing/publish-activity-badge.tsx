/*
 * Shows a badge while at least one deployment is active, and nothing otherwise.
 */
import { useSyncExternalStore } from 'react';
import { isDeploymentActive } from '../../services/cloud/deployments/deployment-run';
import { usePublishing } from './publishing-context';

export function PublishActivityBadge() {
  const { deployments } = usePublishing();
  // Subscribing to the store renders the badge again when the runs change, without a prop from the
  // parent.
  const { runs } = useSyncExternalStore(deployments.subscribe, deployments.getState);
  return runs.some(isDeploymentActive) ? (
    <span
      role="img"
      aria-label="Activity"
      title="Activity in this panel"
      className="publish-activity-badge"
    />
  ) : null;
}
