import {
  type DeploymentRun,
  isDeploymentActive,
  isPublished,
  publicUrlOf,
} from '../../services/cloud/deployments/deployment-run';
import { formatMessageTimestamp } from '../../transcript/messages/message-timestamp';
import { isProvisioningUrl, STATUS_LABELS } from './deployment-steps';

const ID_LENGTH = 12;
const MINUTE_MS = 60_000;

export function deploymentVersionLabel({ commitSha, sourceDigest, id }: DeploymentRun): string {
  const version = commitSha ?? sourceDigest?.replace(/^sha256:/, '');
  return version ? version.slice(0, ID_LENGTH) : `Version ${id.slice(0, ID_LENGTH)}`;
}

export function deploymentStatusText(run: DeploymentRun): string {
  const { status, cancelRequested } = run;
  if (cancelRequested && isDeploymentActive(run) && status !== 'reconciling') return 'Cancelling…';
  if (isProvisioningUrl(run)) return 'Provisioning URL';
  if (status === 'live') return run.deployed ? 'Success' : 'Unpublished';
  return STATUS_LABELS[status];
}

export function runTone(run: DeploymentRun): 'running' | 'failed' | 'success' | undefined {
  if (isDeploymentActive(run) || isProvisioningUrl(run)) return 'running';
  if (run.status === 'failed') return 'failed';
  return isPublished(run) ? 'success' : undefined;
}

export function formatRunTimestamp(text: string, now = Date.now()): string {
  const time = Date.parse(text);
  // Nothing draws the list anew when "just now" is over.
  return Number.isNaN(time) ? '' : formatMessageTimestamp(time, Math.max(now, time + MINUTE_MS));
}

export const VERSION_UNDER_WAY = 'A version is already being prepared or updated.';

/** Why the project can't be published while this run, its newest, goes on. */
export function publishRefusal(newest: DeploymentRun | undefined): string | undefined {
  if (!isDeploymentActive(newest)) return undefined;
  return newest?.inputState
    ? 'A publish waits for values. Enter them in the side panel, under “Publish”.'
    : VERSION_UNDER_WAY;
}

/** What else goes on, and so can keep a run as it is. */
export interface RunContext {
  /** Something is being done to a run. */
  isBusy: boolean;
  /** A publish is on its way, or a run is active. */
  isPublishUnderWay: boolean;
}

const BUSY = 'A publish action is already in progress.';
const WAIT = 'Wait for the current publish to finish before unpublishing.';
const LOCKED = 'This version is protected and cannot be unpublished.';

/** Why the published app can't be taken offline now. */
export function unpublishRefusal(
  run: DeploymentRun | undefined,
  context: RunContext,
): string | undefined {
  if (context.isBusy) return BUSY;
  if (context.isPublishUnderWay) return WAIT;
  return run?.targetLocked ? LOCKED : undefined;
}

const MOST_NAMES = 5;

/** What is told before each publish of an app that saves files beside its code. */
export function tellOfSaved(names: readonly string[]): string {
  if (names.length === 0) return '';
  const more = names.length - MOST_NAMES;
  const others = more > 0 ? ` and ${more} more` : '';
  return `The new version begins without what the live one has saved beside its code: ${names.slice(0, MOST_NAMES).join(', ')}${others}. That is put aside. Ask the agent to have the app write to DATA_DIR, which lasts.`;
}

export interface RunEnding {
  kind: 'cancel' | 'undeploy';
  label: string;
  /** Why it can't be chosen now. */
  refusal?: string;
}

/** How a run can be ended, whatever it has become. */
export function runEnding(
  run: DeploymentRun,
  { isBusy, isPublishUnderWay }: RunContext,
): RunEnding {
  const isActive = isDeploymentActive(run);
  const canCleanUp = run.providerCleanupAvailable;
  const refusal = () => {
    if (isActive && run.cancelRequested) return 'Cancellation has already been requested.';
    if (isBusy) return BUSY;
    if (isPublished(run) && isPublishUnderWay) return WAIT;
    if (isActive || canCleanUp || (isPublished(run) && !run.targetLocked)) return;
    return run.targetLocked ? LOCKED : 'This version has no active publish to unpublish.';
  };
  if (isActive) return { kind: 'cancel', label: 'Cancel publish', refusal: refusal() };
  const label = canCleanUp ? 'Clean up failed publish' : 'Unpublish';
  return { kind: 'undeploy', label, refusal: refusal() };
}

/** Whether a run can still be ended in the way about which the user was asked. */
export const canStillEnd = (run: DeploymentRun | null, kind: RunEnding['kind']): boolean =>
  run !== null &&
  (kind === 'cancel') === isDeploymentActive(run) &&
  (kind === 'cancel' || isPublished(run) || run.providerCleanupAvailable);

/** Where the run's app can be looked at; null while it can't. */
export const previewOf = (run: DeploymentRun): string | null =>
  (isPublished(run) && !isProvisioningUrl(run) && publicUrlOf(run)) || null;

/** The question before a run is ended. */
export function endingQuestion(run: DeploymentRun, projectName: string | null) {
  const named = (fallback: string) => projectName || run.projectName || fallback;
  if (isDeploymentActive(run)) {
    return {
      title: 'Cancel this publish?',
      description: 'The active publish will be cancelled. Completed publish history is retained.',
      confirmLabel: 'Cancel publish',
      cancelLabel: 'Keep publishing',
    };
  }
  if (run.providerCleanupAvailable) {
    return {
      title: `Clean up failed ${named('version')}?`,
      description:
        'Vostrel will delete the failed Cloud Run service and unlock this target for retry. Source, environment settings, publish history, and data are retained.',
      confirmLabel: 'Clean up',
      cancelLabel: 'Keep locked',
    };
  }
  return {
    title: `Unpublish ${named('this published app')}?`,
    description:
      'The app will go offline. Source, environment settings, publish history, and data are retained.',
    confirmLabel: 'Unpublish',
    cancelLabel: 'Keep live',
  };
}
