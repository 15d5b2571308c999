import { useState } from 'react';
import { useLatest } from '../../kit/use-latest';
import {
  type DeploymentRun,
  isDeploymentActive,
  isPublished,
} from '../../services/cloud/deployments/deployment-run';
import { deploymentsApi } from '../../services/cloud/deployments/deployments-api';
import { failureText } from '../../services/cloud/errors/failure-text';
import type { DeploymentStore, Deployments } from './deployment-store';
import { canStillEnd, type RunEnding, runEnding } from './run-texts';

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
  const [isTooLate, setIsTooLate] = useState(false);

  const shown = runs.map((run) =>
    run.id === answered?.id && !isSameOrNewer(run, answered) ? answered : run,
  );
  const context = {
    isBusy,
    isPublishUnderWay: isPublishing || shown.some(isDeploymentActive),
  };
  const latest = useLatest({ shown, context });
  const clearOutcome = () => {
    setError(null);
    setIsTooLate(false);
  };

  /** Cancels the run, takes it offline, or removes what it left behind: only what the user agreed to. */
  async function end(runId: string, kind: RunEnding['kind']): Promise<void> {
    const run = latest().shown.find(({ id }) => id === runId);
    if (!run || !canStillEnd(run, kind) || runEnding(run, latest().context).refusal) return;
    setIsBusy(true);
    clearOutcome();
    try {
      setAnswered(await deploymentsApi[kind](runId));
      await store.refresh();
    } catch (failure) {
      await store.refresh();
      const now = store.getState().runs.find(({ id }) => id === runId);
      if (kind === 'cancel' && now && !isDeploymentActive(now)) setIsTooLate(isPublished(now));
      else setError(failureText(failure, 'Could not update the publish.'));
    } finally {
      setIsBusy(false);
    }
  }
  /** Lets a run go on that waits for these values. */
  async function submitInput(runId: string, values: Record<string, string>): Promise<void> {
    setAnswered(await deploymentsApi.submitEnvironmentInput(runId, values));
    await store.refresh();
  }
  return { shown, context, error, isTooLate, clearOutcome, end, submitInput };
}
