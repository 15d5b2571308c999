/*
 * Banners that tell the user what limits, blocks or has gone wrong with publishing. Each one
 * derives its text from the props or a hook and renders nothing if there is nothing to report.
 * Choosing the failure is kept apart from showing it: a plain function picks one, and the failure
 * banner leaves its remedies and its visibility to a hook.
 */
import { ErrorBanner, Skeleton } from '../../kit';
import type { DeploymentRun } from '../../services/cloud/deployments/deployment-run';
import {
  type PublishFailureActions,
  usePublishFailureRemedy,
} from './remedies/use-publish-failure-remedy';
import { useGitHubPublishing } from './use-github-publishing';
import { type AllowanceState, mayPlanLimitPublishing } from './use-publish-allowance';

/** Shows how many projects the account's plan allows, if there is a limit. */
export function PublishAllowanceBanner({ allowance, error }: AllowanceState) {
  // An error takes precedence, even if an allowance is also present. The skeleton below appears
  // only if the plan may limit publishing at all.
  if (error) return <ErrorBanner tone="warning" title={error} />;
  if (!allowance) {
    return (
      mayPlanLimitPublishing() && (
        <div role="status" aria-label="Loading publish allowance">
          <Skeleton className="publish-panel__skeleton" />
        </div>
      )
    );
  }
  const { limit, plan_name } = allowance;
  // A null limit means that there is none, so no banner is needed. A limit of 1 gets its own
  // wording, and 3 gives “Up to 3 projects”.
  if (limit === null) return null;
  const title =
    limit === 1
      ? `Only 1 project can be published on your ${plan_name} Plan`
      : `Up to ${limit} projects can be published on your ${plan_name} Plan`;
  return <ErrorBanner tone="info" title={title} />;
}

interface PublishFailure {
  /**
   * Identifies the failure by its project, source and text. The same text from two different runs
   * gives two different keys, because the run's ID is included.
   */
  key: string;
  text: string;
  run: DeploymentRun | null;
}

/**
 * Returns the failure to show. If both an action of the user and a deployment have failed, returns the failure of the
 * action.
 */
export function findPublishFailure(
  projectId: string,
  actionError: string | null,
  run: DeploymentRun | undefined,
): PublishFailure | null {
  if (actionError) {
    return { key: `${projectId} action ${actionError}`, text: actionError, run: null };
  }
  // Also covers a missing run, whose status reads as undefined. After this line, `run` is known to
  // exist.
  if (run?.status !== 'failed') return null;
  // Falls back from the error to the stage detail and then to a fixed sentence, but only on null
  // or undefined.
  const text = run.error ?? run.stageDetail ?? 'The publish stopped before it became live.';
  return { key: `${projectId} ${run.id} ${text}`, text, run };
}

/** Shows why a publish failed, and offers a way to solve it. */
export function PublishFailureBanner({
  failure: { text, run },
  help,
}: {
  failure: PublishFailure;
  help: PublishFailureActions;
}) {
  // The two banners below are independent: an error from a remedy can still show after the failure
  // itself is no longer visible.
  const remedy = usePublishFailureRemedy(text, run, help);
  return (
    <>
      {remedy.visible && (
        <ErrorBanner
          title="Publish failed"
          description={text}
          action={remedy.action}
          secondaryAction={remedy.secondaryAction}
          onDismiss={remedy.dismiss}
        />
      )}
      {remedy.recoveryError && (
        <ErrorBanner
          title="Could not complete action"
          description={remedy.recoveryError}
          onDismiss={remedy.clearRecoveryError}
        />
      )}
    </>
  );
}

/** Warns about a deployment whose result the cloud service couldn't confirm. */
export function UnverifiedPublishBanner({ runs }: { runs: readonly DeploymentRun[] }) {
  // Only the first matching run in the list is reported, even if several are unconfirmed.
  const run = runs.find(({ status }) => status === 'reconciling');
  if (!run) return null;
  const detail =
    run.reconciliationDetail ??
    `Vostrel has not confirmed the publication outcome. Contact support with deployment ID ${run.id}.`;
  return (
    <ErrorBanner
      tone="warning"
      title="Publication needs verification"
      description={`${run.cancelRequested ? 'Cancellation requested. ' : ''}${detail}`}
    />
  );
}

/** Shown while GitHub doesn't allow the cloud service to read the project. */
export function GitHubAccessNotice({ isProjectOnGitHub }: { isProjectOnGitHub: boolean }) {
  // `error` has its own banner, so a failed authorization appears beside the request for access
  // instead of replacing it.
  const { missing, isAuthorizing, error, authorize } = useGitHubPublishing(isProjectOnGitHub);
  return (
    <>
      {missing && (
        <ErrorBanner
          tone="warning"
          title="GitHub App access is needed to publish"
          description={missing.message || 'Connect the GitHub App before publishing this project.'}
          loading={isAuthorizing}
          action={{
            label: isAuthorizing ? 'Connecting GitHub…' : 'Authorize GitHub App',
            variant: 'primary',
            size: 'sm',
            disabled: isAuthorizing,
            onClick: () => void authorize(),
          }}
        />
      )}
      {error && <ErrorBanner title="GitHub authorization did not complete" description={error} />}
    </>
  );
}
