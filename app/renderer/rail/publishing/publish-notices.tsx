import { ErrorBanner, Skeleton } from '../../kit';
import type { DeploymentRun } from '../../services/cloud/deployments/deployment-run';
import { type PublishHelp, usePublishFailureRemedy } from './remedies/use-publish-failure-remedy';
import { useGitHubPublishing } from './use-github-publishing';
import { type AllowanceState, mayHaveLimit } from './use-publish-allowance';

/** What the plan allows, where it sets a limit. */
export function PublishAllowanceBanner({ allowance, error }: AllowanceState) {
  if (error) return <ErrorBanner tone="warning" title={error} />;
  if (!allowance) {
    return (
      mayHaveLimit() && (
        <div role="status" aria-label="Loading publish allowance">
          <Skeleton className="publish-panel__skeleton" />
        </div>
      )
    );
  }
  const { limit, plan_name } = allowance;
  if (limit === null) return null;
  const title =
    limit === 1
      ? `Only 1 project can be published on your ${plan_name} Plan`
      : `Up to ${limit} projects can be published on your ${plan_name} Plan`;
  return <ErrorBanner tone="info" title={title} />;
}

interface PublishFailure {
  /** Another failure has another key, and is shown again. */
  key: string;
  text: string;
  /** Null where no run failed, but an action. */
  run: DeploymentRun | null;
}

/** The failure that the user has to know of; an action's own comes before that of a run. */
export function findPublishFailure(
  projectId: string,
  actionError: string | null,
  run: DeploymentRun | undefined,
): PublishFailure | null {
  if (actionError) {
    return { key: `${projectId} action ${actionError}`, text: actionError, run: null };
  }
  if (run?.status !== 'failed') return null;
  const text = run.error ?? run.stageDetail ?? 'The publish stopped before it became live.';
  return { key: `${projectId} ${run.id} ${text}`, text, run };
}

/** Why a publish failed, and what may help. Another failure is another banner. */
export function PublishFailureBanner({
  failure: { text, run },
  help,
}: {
  failure: PublishFailure;
  help: PublishHelp;
}) {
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

/** A run of which the service doesn't know how it ended. */
export function UnverifiedPublication({ runs }: { runs: readonly DeploymentRun[] }) {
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

/** Stands there while GitHub does not let the service read the project. */
export function GitHubAccessNotice({ isOnGitHub }: { isOnGitHub: boolean }) {
  const { missing, isAuthorizing, error, authorize } = useGitHubPublishing(isOnGitHub);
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
