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

function deploymentStepState(
  { status, failureStage }: RunProgress,
  stage: DeploymentStatus,
): StepState {
  const index = STAGES.indexOf(stage);
  const hasEnded = status === 'failed' || status === 'cancelled';
  if (hasEnded || status === 'reconciling') {
    const end = failureStage ? STAGES.indexOf(failureStage) : -1;
    if (index < end) return 'complete';
    return index === end && hasEnded ? status : 'pending';
  }
  const reached = STAGES.indexOf(status);
  if (index === reached) return status === 'live' ? 'complete' : 'active';
  return index < reached ? 'complete' : 'pending';
}

function addressState(run: RunProgress): StepState {
  if (run.status !== 'live') return 'pending';
  return isProvisioningUrl(run) ? 'active' : 'complete';
}

/** Returns the steps of a deployment, with their current states. */
export function buildDeploymentSteps(run: RunProgress): DeploymentStep[] {
  const steps: DeploymentStep[] = STAGES.map((stage) => ({
    key: stage,
    label: stage === 'building' ? 'Building (If Needed)' : STATUS_LABELS[stage],
    state: stage === 'live' && isProvisioningUrl(run) ? 'pending' : deploymentStepState(run, stage),
  }));
  if (run.platformUrlExpected) {
    const step = { key: 'provisioning_url', label: 'Provisioning URL' } as const;
    steps.splice(-1, 0, { ...step, state: addressState(run) });
  }
  const { status } = run;
  if (status === 'reconciling') {
    const failedIndex = steps.findIndex(({ key }) => key === run.failureStage);
    const index = failedIndex < 0 ? STAGES.indexOf('deploying') : failedIndex;
    steps[index] = { key: status, label: STATUS_LABELS[status], state: 'active' };
  }
  if (status === 'failed' || status === 'cancelled') {
    steps.push({ key: status, label: STATUS_LABELS[status], state: status });
  }
  return steps;
}
