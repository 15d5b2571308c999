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

/** What the user wanted of a run, and why it did not happen. */
interface Refused {
  runId: string;
  kind: RunEnding['kind'];
  reason: string;
}

/** What the user does to runs. The answer to it counts until the list is as new. */
export function useRunActions(
  store: DeploymentStore,
  { runs }: Deployments,
  isPublishing: boolean,
) {
  const [answered, setAnswered] = useState<DeploymentRun | null>(null);
  const [isBusy, setIsBusy] = useState(false);
  const [refused, setRefused] = useState<Refused | null>(null);

  const shown = runs.map((run) =>
    run.id === answered?.id && !isSameOrNewer(run, answered) ? answered : run,
  );
  const context = {
    isBusy,
    isPublishUnderWay: isPublishing || shown.some(isDeploymentActive),
  };
  const latest = useLatest({ shown, context });
  const clearOutcome = () => setRefused(null);
  const over =
    refused?.kind === 'cancel'
      ? shown.find((run) => run.id === refused.runId && !isDeploymentActive(run))
      : undefined;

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
      setRefused({ runId, kind, reason: failureText(failure, 'Could not update the publish.') });
    } finally {
      setIsBusy(false);
    }
  }
  /** Lets a run go on that waits for these values. */
  async function submitInput(runId: string, values: Record<string, string>): Promise<void> {
    setAnswered(await deploymentsApi.submitEnvironmentInput(runId, values));
    await store.refresh();
  }
  return {
    shown,
    context,
    clearOutcome,
    end,
    submitInput,
    error: refused && !over ? refused.reason : null,
    /** A version went live before it could be cancelled. */
    isTooLate: over !== undefined && isPublished(over),
  };
}
