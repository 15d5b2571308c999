import {
  type DeploymentRun,
  getPublicUrl,
  isDeploymentActive,
  isPublished,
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

export function getStatusCategory(
  run: DeploymentRun,
): 'running' | 'failed' | 'success' | undefined {
  if (isDeploymentActive(run) || isProvisioningUrl(run)) return 'running';
  if (run.status === 'failed') return 'failed';
  return isPublished(run) ? 'success' : undefined;
}

export function formatRunTimestamp(text: string, now = Date.now()): string {
  const time = Date.parse(text);
  // Avoids the text “Just now”, because this timestamp isn't updated later.
  return Number.isNaN(time) ? '' : formatMessageTimestamp(time, Math.max(now, time + MINUTE_MS));
}

export const VERSION_IN_PROGRESS = 'A version is already being prepared or updated.';

/** Returns why the project can't be published at the moment, based on its newest deployment. */
export function getPublishDisabledReason(newest: DeploymentRun | undefined): string | undefined {
  if (!isDeploymentActive(newest)) return undefined;
  return newest?.inputState
    ? 'Publishing is waiting for environment variables. Enter them in the side panel, under “Publish”.'
    : VERSION_IN_PROGRESS;
}

/**
 * Describes which publishing actions are in progress. Until they have finished, the user may not be able to unpublish
 * the app.
 */
export interface PublishingActivity {
  /** Whether an action on a deployment is in progress. */
  isBusy: boolean;
  isPublishUnderWay: boolean;
}

const BUSY = 'A publish action is already in progress.';
const WAIT = 'Wait for the current publish to finish before unpublishing.';
const LOCKED = 'This version is protected and cannot be unpublished.';

/** Returns why the published app can't be taken offline at the moment. */
export function getUnpublishDisabledReason(
  run: DeploymentRun | undefined,
  activity: PublishingActivity,
): string | undefined {
  if (activity.isBusy) return BUSY;
  if (activity.isPublishUnderWay) return WAIT;
  return run?.targetLocked ? LOCKED : undefined;
}

const MAX_NAMES = 5;

/** Returns a warning for apps that save files next to their code. Each new version starts without these files. */
export function describeFilesLostOnPublish(fileNames: readonly string[]): string {
  if (fileNames.length === 0) return '';
  const unnamedCount = fileNames.length - MAX_NAMES;
  const others = unnamedCount > 0 ? ` and ${unnamedCount} more` : '';
  return `The published app created files that won’t be available in the new version: ${fileNames.slice(0, MAX_NAMES).join(', ')}${others}. Vostrel keeps these files, but the new version can’t use them. To keep files available in every version, ask the agent to change the app so that it saves them in DATA_DIR.`;
}

export interface EndDeploymentAction {
  kind: 'cancel' | 'undeploy';
  label: string;
  /** Why the action isn't available at the moment. */
  refusal?: string;
}

/** Returns why a deployment can't be ended now, or undefined if it can. */
function getEndDisabledReason(
  run: DeploymentRun,
  { isBusy, isPublishUnderWay }: PublishingActivity,
): string | undefined {
  const isActive = isDeploymentActive(run);
  if (isActive && run.cancelRequested) return 'Cancellation has already been requested.';
  if (isBusy) return BUSY;
  if (isPublished(run) && isPublishUnderWay) return WAIT;
  if (isActive || run.providerCleanupAvailable) return undefined;
  if (run.targetLocked) return LOCKED;
  return isPublished(run) ? undefined : 'This version has no active publish to unpublish.';
}

/**
 * Returns the action that can end a deployment in its current state, such as “Unpublish”. If the action isn't
 * available, `refusal` says why.
 */
export function getActionToEndDeployment(
  run: DeploymentRun,
  activity: PublishingActivity,
): EndDeploymentAction {
  const refusal = getEndDisabledReason(run, activity);
  if (isDeploymentActive(run)) return { kind: 'cancel', label: 'Cancel publish', refusal };
  const label = run.providerCleanupAvailable ? 'Clean up failed publish' : 'Unpublish';
  return { kind: 'undeploy', label, refusal };
}

/**
 * Returns whether the deployment can still be ended. Check this after the user has confirmed, because its state may
 * have changed in the meantime.
 */
export const canStillEndDeployment = (
  run: DeploymentRun | null,
  kind: EndDeploymentAction['kind'],
): boolean =>
  run !== null &&
  (kind === 'cancel') === isDeploymentActive(run) &&
  (kind === 'cancel' || isPublished(run) || run.providerCleanupAvailable);

/** Returns the address at which the deployed app can be opened, or null if it can't. */
export const getDeployedAppUrl = (run: DeploymentRun): string | null =>
  (isPublished(run) && !isProvisioningUrl(run) && getPublicUrl(run)) || null;

export interface ConfirmationTexts {
  title: string;
  description: string;
  confirmLabel: string;
  cancelLabel: string;
}

/** Returns the texts of the dialog that asks for confirmation before a deployment is ended. */
export function getConfirmationTextsForEndingDeployment(
  deployment: DeploymentRun,
  projectName: string | null,
): ConfirmationTexts {
  const getName = (fallback: string) => projectName || deployment.projectName || fallback;
  if (isDeploymentActive(deployment)) {
    return {
      title: 'Cancel this publish?',
      description: 'The active publish will be cancelled. Completed publish history is retained.',
      confirmLabel: 'Cancel publish',
      cancelLabel: 'Keep publishing',
    };
  }
  if (deployment.providerCleanupAvailable) {
    return {
      title: `Clean up failed ${getName('version')}?`,
      description:
        'Vostrel will delete the failed Cloud Run service and unlock this target for retry. Source, environment settings, publish history, and data are retained.',
      confirmLabel: 'Clean up',
      cancelLabel: 'Keep locked',
    };
  }
  return {
    title: `Unpublish ${getName('this published app')}?`,
    description:
      'The app will go offline. Source, environment settings, publish history, and data are retained.',
    confirmLabel: 'Unpublish',
    cancelLabel: 'Keep live',
  };
}
