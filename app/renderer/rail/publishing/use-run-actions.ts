import { useState } from 'react';
import { useLatest } from '../../kit/use-latest';
import {
  type DeploymentRun,
  isDeploymentActive,
  isPublished,
} from '../../services/cloud/deployments/deployment-run';
import { deploymentsApi } from '../../services/cloud/deployments/deployments-api';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import type { DeploymentStore, Deployments } from './deployment-store';
import {
  canStillEndDeployment,
  type EndDeploymentAction,
  getActionToEndDeployment,
} from './run-texts';

const isSameOrNewer = (a: DeploymentRun, b: DeploymentRun): boolean =>
  !(Date.parse(a.updatedAt) < Date.parse(b.updatedAt));

/** A failed action on a deployment, with the reason for the failure. */
interface Refused {
  runId: string;
  kind: EndDeploymentAction['kind'];
  reason: string;
}

/**
 * Returns the actions on deployments, such as canceling. After an action, the deployment's new state is shown at once,
 * even if the list doesn't contain it yet.
 */
export function useDeploymentActions(
  store: DeploymentStore,
  { runs }: Deployments,
  isPublishing: boolean,
) {
  const [updatedRun, setUpdatedRun] = useState<DeploymentRun | null>(null);
  const [isBusy, setIsBusy] = useState(false);
  const [refused, setRefused] = useState<Refused | null>(null);

  const displayedRuns = runs.map((run) =>
    run.id === updatedRun?.id && !isSameOrNewer(run, updatedRun) ? updatedRun : run,
  );
  const context = {
    isBusy,
    isPublishUnderWay: isPublishing || displayedRuns.some(isDeploymentActive),
  };
  const latest = useLatest({ shown: displayedRuns, context });
  const clearOutcome = () => setRefused(null);
  const endedRun =
    refused?.kind === 'cancel'
      ? displayedRuns.find((run) => run.id === refused.runId && !isDeploymentActive(run))
      : undefined;

  /**
   * Cancels a deployment, takes it offline, or cleans up after it has failed. Does nothing if the action that the user
   * has confirmed is no longer possible.
   */
  async function end(runId: string, kind: EndDeploymentAction['kind']): Promise<void> {
    const run = latest().shown.find(({ id }) => id === runId);
    if (
      !run ||
      !canStillEndDeployment(run, kind) ||
      getActionToEndDeployment(run, latest().context).refusal
    )
      return;
    setIsBusy(true);
    clearOutcome();
    try {
      setUpdatedRun(await deploymentsApi[kind](runId));
      await store.refresh();
    } catch (failure) {
      await store.refresh();
      setRefused({
        runId,
        kind,
        reason: getFailureMessage(failure, 'Could not update the publish.'),
      });
    } finally {
      setIsBusy(false);
    }
  }
  /** Sends the values that a deployment is waiting for, so that it continues. */
  async function submitInput(runId: string, values: Record<string, string>): Promise<void> {
    setUpdatedRun(await deploymentsApi.submitEnvironmentInput(runId, values));
    await store.refresh();
  }
  return {
    shown: displayedRuns,
    context,
    clearOutcome,
    end,
    submitInput,
    error: refused && !endedRun ? refused.reason : null,
    /** Whether the version went live before it could be canceled. */
    isTooLate: endedRun !== undefined && isPublished(endedRun),
  };
}
