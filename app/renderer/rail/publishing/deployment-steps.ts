import {
  DEPLOYMENT_STATUSES,
  type DeploymentRun,
  type DeploymentStatus,
} from '../../services/cloud/deployments/deployment-run';

export type StepState = 'complete' | 'active' | 'pending' | 'failed' | 'cancelled';

export interface DeploymentStep {
  key: DeploymentStatus | 'provisioning_url';
  label: string;
  state: StepState;
}

export const STATUS_LABELS: Record<DeploymentStatus, string> = {
  queued: 'Queued',
  preparing: 'Preparing',
  building: 'Building',
  deploying: 'Publishing',
  verifying: 'Verifying',
  reconciling: 'Reconciling',
  live: 'Live',
  failed: 'Failed',
  cancelled: 'Cancelled',
};

const STAGES = DEPLOYMENT_STATUSES.filter(
  (status) => !['reconciling', 'failed', 'cancelled'].includes(status),
);

type RunProgress = Pick<
  DeploymentRun,
  'status' | 'failureStage' | 'deployed' | 'platformUrlExpected' | 'productionUrl'
>;

/** Returns whether the published app is still waiting for its address. */
export const isProvisioningUrl = (run: RunProgress): boolean =>
  run.status === 'live' && run.deployed && run.platformUrlExpected && !run.productionUrl;

/**
 * Returns the state of one stage of a deployment. If the deployment has ended early, the stages after the failed one
 * stay pending.
 */
function deploymentStepState(
  { status, failureStage }: RunProgress,
  stage: DeploymentStatus,
): StepState {
  const stageIndex = STAGES.indexOf(stage);
  const hasEnded = status === 'failed' || status === 'cancelled';
  if (hasEnded || status === 'reconciling') {
    const failedIndex = failureStage ? STAGES.indexOf(failureStage) : -1;
    if (stageIndex < failedIndex) return 'complete';
    const isFailedStage = stageIndex === failedIndex;
    // While the deployment's result is still being checked, reports the failed stage as pending. `buildDeploymentSteps`
    // then replaces that stage with a step for the check.
    return hasEnded && isFailedStage ? status : 'pending';
  }
  const currentIndex = STAGES.indexOf(status);
  if (stageIndex < currentIndex) return 'complete';
  if (stageIndex > currentIndex) return 'pending';
  return status === 'live' ? 'complete' : 'active';
}

function addressState(run: RunProgress): StepState {
  if (run.status !== 'live') return 'pending';
  return isProvisioningUrl(run) ? 'active' : 'complete';
}

/** Returns the steps of a deployment, with their current states. */
export function buildDeploymentSteps(run: RunProgress): DeploymentStep[] {
  const { status, failureStage, platformUrlExpected } = run;
  const steps: DeploymentStep[] = STAGES.map((stage) => {
    const isWaitingForAddress = stage === 'live' && isProvisioningUrl(run);
    return {
      key: stage,
      label: stage === 'building' ? 'Building (If Needed)' : STATUS_LABELS[stage],
      state: isWaitingForAddress ? 'pending' : deploymentStepState(run, stage),
    };
  });
  if (platformUrlExpected) {
    const addressStep: DeploymentStep = {
      key: 'provisioning_url',
      label: 'Provisioning URL',
      state: addressState(run),
    };
    // Inserts the step before the last one, which is “Live”.
    steps.splice(-1, 0, addressStep);
  }
  if (status === 'reconciling') {
    // Replaces the step of the failed stage with “Reconciling”. If the failed stage is unknown, replaces “Publishing”
    // instead.
    const failedIndex = steps.findIndex(({ key }) => key === failureStage);
    const index = failedIndex < 0 ? STAGES.indexOf('deploying') : failedIndex;
    steps[index] = { key: status, label: STATUS_LABELS[status], state: 'active' };
  }
  if (status === 'failed' || status === 'cancelled') {
    steps.push({ key: status, label: STATUS_LABELS[status], state: status });
  }
  return steps;
}
