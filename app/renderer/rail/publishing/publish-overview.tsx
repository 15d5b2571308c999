/*
 * Builds the main tab of the publishing panel from a list of deployment runs and the state in
 * `publishing`. It picks the published run, the selected run and a run that waits for input out of
 * that list, and these decide which banners, address and form appear. The selection is kept here
 * as an ID, which the history table sets and the failure banner and input form follow. User
 * actions leave through the handlers from the parent or through `flow.publish`, and their results
 * come back as new props.
 */
import { useState } from 'react';
import { BusyRing } from '../../identity/busy-ring';
import { Button, ErrorBanner } from '../../kit';
import type { RailViewer } from '../../screen-interfaces';
import { type DeploymentRun, isPublished } from '../../services/cloud/deployments/deployment-run';
import { RequiredEnvironmentInputForm } from './environment/required-environment-input-form';
import { PublishHistory, type RunHandlers } from './publish-history';
import {
  findPublishFailure,
  GitHubAccessNotice,
  PublishAllowanceBanner,
  PublishFailureBanner,
  UnverifiedPublishBanner,
} from './publish-notices';
import { PublishedAppAddress } from './published-address';
import type { Publishing } from './publishing-context';
import { type PublishingActivity, VERSION_IN_PROGRESS } from './run-texts';
import { FilesFromEarlierDeployments } from './saved-files';
import { hasFreePublishSlot } from './use-publish-allowance';

interface PublishOverviewProps extends RunHandlers {
  projectId: string;
  publishing: Publishing;
  publisher: RailViewer;
  isLooking: boolean;
  notice: string | null;
  runs: readonly DeploymentRun[];
  context: PublishingActivity;
  /** Why the user's last action failed. */
  actionError: string | null;
  /**
   * Set when a cancel came after the deployment had gone live. The panel then shows an info
   * message instead of an error.
   */
  isTooLate: boolean;
  onDismissOutcome(): void;
  /** Whether the list of deployments may be outdated. */
  isStale: boolean;
  onSubmitInput(runId: string, values: Record<string, string>): Promise<void>;
}

/** The state of the project's deployments, with the address of the live one. */
export function PublishOverview({
  projectId,
  publishing,
  publisher,
  isLooking,
  notice,
  runs,
  context,
  actionError,
  isTooLate,
  onDismissOutcome,
  isStale,
  onSubmitInput,
  ...handlers
}: PublishOverviewProps) {
  const { deployments, flow, allowance, canPublish, isOwner, help } = publishing;
  const live = runs.find(isPublished);
  // As long as no allowance is known, the slot counts as free, so missing data doesn't block the
  // publish button.
  const hasSlot = !allowance.allowance || hasFreePublishSlot(allowance.allowance, projectId);
  const [selectedId, setSelectedId] = useState<string | null>(null);
  // Undefined if nothing is selected or the selected run has left the list. The code below then
  // falls back to the order of the list.
  const selected = runs.find(({ id }) => id === selectedId);
  // Puts the selected run first so that a search from the front prefers it. With runs r2, r1 and
  // r1 selected, the order is r1, r2, r1: the run occurs twice, so use this list for searches and
  // not for rendering rows.
  const selectedFirst = selected ? [selected, ...runs] : runs;
  // Needs both an input state and at least one name, because a form without names would have no
  // fields to fill in.
  const waitingForInput = selectedFirst.find(
    ({ inputState, inputNames }) => inputState && inputNames.length > 0,
  );
  // True from the start of a publish until its run is in `runs`, which is why the check needs the
  // list.
  const isQueuing = flow.isWaitingForDeployment(runs);
  // While a new version is queued and not in the list yet, don't show earlier failures.
  const failure = isQueuing
    ? null
    : findPublishFailure(
        projectId,
        actionError,
        selected?.status === 'failed' ? selected : runs[0],
      );
  // Taken out as a constant so that TypeScript still knows it is defined inside the callback
  // below.
  const { repair } = help;
  // Adds the folder to each repair request. `findFolder` runs at the time of the click, so it is
  // the folder of the failed run and not simply the one that is open. Without `repair` or
  // `canPublish`, the spread adds nothing, and the related help isn't offered.
  const helpForProject = {
    ...help,
    ...(repair && {
      repair: (run: DeploymentRun | null, text: string) => repair(run, text, flow.findFolder(run)),
    }),
    ...(canPublish && { publish: () => void flow.publish() }),
  };
  const isWaiting = context.isBusy || context.isPublishUnderWay;
  // Two keys below control what survives an update. The failure's key gives a new failure a fresh
  // banner, even if the user has dismissed the last one. The form's key joins the run ID and the
  // names, such as `r1 KEY,URL`, so another run or other names start a new form, filled from
  // `typedValues`. On the publish button, a missing slot takes precedence over a version in
  // progress as the reason shown.
  return (
    <div className="publish-panel" aria-live="polite">
      {isOwner && (
        <>
          <PublishAllowanceBanner {...allowance} error={isStale ? null : allowance.error} />
          <GitHubAccessNotice isProjectOnGitHub={publishing.isOnGitHub} />
        </>
      )}
      {failure && (
        <PublishFailureBanner
          key={failure.key}
          failure={failure}
          help={isOwner ? helpForProject : {}}
        />
      )}
      {isTooLate && (
        <ErrorBanner
          tone="info"
          title="The new version is already live"
          description="It was too late to cancel the publish. To take the app offline, choose “Unpublish”."
          onDismiss={onDismissOutcome}
        />
      )}
      {notice && (
        <ErrorBanner
          tone="warning"
          title={
            context.isPublishUnderWay
              ? 'Your app is being published'
              : 'Warning from your last publish'
          }
          description={notice}
          onDismiss={flow.dismissNotice}
        />
      )}
      <UnverifiedPublishBanner runs={selectedFirst} />
      {isStale && (
        <ErrorBanner
          tone="warning"
          title="Could not refresh versions"
          description="Displayed publish statuses may be stale. Vostrel will retry automatically."
        />
      )}
      {live?.stageDetail && (
        <ErrorBanner
          tone="warning"
          title="The app is live, but parts of it don’t work"
          description={live.stageDetail}
        />
      )}
      {(live || context.isPublishUnderWay) && (
        <PublishedAppAddress run={live} context={context} {...handlers} />
      )}
      <section aria-label="Published versions">
        <h3 className="publish-panel__heading">
          Versions
          {canPublish && (
            <Button
              variant="outline"
              size="sm"
              disabled={isWaiting || !hasSlot}
              disabledReason={
                hasSlot
                  ? VERSION_IN_PROGRESS
                  : 'Unpublish the project using your publish slot first.'
              }
              onClick={() => void flow.publish()}
            >
              {(isLooking || isQueuing) && <BusyRing />}
              {isQueuing ? 'Publishing…' : 'Publish new version'}
            </Button>
          )}
        </h3>
        <PublishHistory
          runs={runs}
          context={context}
          publisher={publisher}
          isUpToDate={!isStale}
          isPublishPending={isQueuing}
          selectedId={selectedId}
          onSelect={setSelectedId}
          {...handlers}
        />
      </section>
      <FilesFromEarlierDeployments deployments={runs} />
      {isOwner && waitingForInput && (
        <RequiredEnvironmentInputForm
          key={`${waitingForInput.id} ${waitingForInput.inputNames}`}
          names={waitingForInput.inputNames}
          initialValues={deployments.typedValues.get(waitingForInput.id)}
          onChange={(values) => deployments.typedValues.set(waitingForInput.id, values)}
          submit={(values) => onSubmitInput(waitingForInput.id, values)}
        />
      )}
    </div>
  );
}
