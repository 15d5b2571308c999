import { useState } from 'react';
import { useLatest } from '../../kit/use-latest';
import {
  type DeploymentRun,
  isDeploymentActive,
} from '../../services/cloud/deployments/deployment-run';
import { deploymentsApi } from '../../services/cloud/deployments/deployments-api';
import { failureText } from '../../services/cloud/errors/failure-text';
import type { DeploymentStore, Deployments } from './deployment-store';
import { runEnding } from './run-texts';

const isSameOrNewer = (one: DeploymentRun, other: DeploymentRun): boolean =>
  !(Date.parse(one.updatedAt) < Date.parse(other.updatedAt));

/** What the user does to runs. The answer to it counts until the list is as new. */
export function useRunActions(
  store: DeploymentStore,
  { runs }: Deployments,
  isPublishing: boolean,
) {
  const [answered, setAnswered] = useState<DeploymentRun | null>(null);
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);

  const shown = runs.map((run) =>
    run.id === answered?.id && !isSameOrNewer(run, answered) ? answered : run,
  );
  const context = {
    isBusy,
    isPublishUnderWay: isPublishing || shown.some(isDeploymentActive),
  };
  const latest = useLatest({ shown, context });

  /** Cancels the run, takes it offline, or removes what it left behind. */
  async function end(runId: string): Promise<void> {
    const run = latest().shown.find(({ id }) => id === runId);
    if (!run) return;
    const { kind, refusal } = runEnding(run, latest().context);
    if (refusal) return;
    setIsBusy(true);
    setError(null);
    try {
      setAnswered(await deploymentsApi[kind](runId));
      await store.refresh();
    } catch (failure) {
      setError(failureText(failure, 'Could not update the publish.'));
    } finally {
      setIsBusy(false);
    }
  }
  /** Lets a run go on that waits for these values. */
  async function submitInput(runId: string, values: Record<string, string>): Promise<void> {
    setAnswered(await deploymentsApi.submitEnvironmentInput(runId, values));
    await store.refresh();
  }
  return { shown, context, error, clearError: () => setError(null), end, submitInput };
}
