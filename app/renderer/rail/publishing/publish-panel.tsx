/*
 * Connects the store of deployments and the publish flow with the two tabs, the log dialog and the
 * confirmation dialog. Most of what is displayed comes from `actions.shown`, the runs as
 * `useDeploymentActions` returns them. To end a run, the overview calls `onEnd`, which stores a
 * question in `ending`; confirming it calls `actions.end`, and the outcome returns as an error or
 * as `isTooLate`. Both dialogs keep a run's ID and look the run up at each render, so a refreshed
 * list updates or closes them.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useAccountAvatar } from '../../identity/account-avatar';
import { ConfirmDialog, PanelSkeleton } from '../../kit';
import { useLastNonNullValue } from '../../kit/use-last-value';
import type { RightRailBodyProps } from '../../screen-interfaces';
import { isDeploymentActive, isPublished } from '../../services/cloud/deployments/deployment-run';
import { platformCapabilities } from '../../services/session/platform-capabilities';
import { useSidePanelBrowser } from '../panel-tabs-context';
import { PublishEnvironmentTab } from './environment/publish-environment-tab';
import { publishFailureForLatest } from './publish-flow';
import { PublishLogsDialog } from './publish-logs-dialog';
import { PublishOverview } from './publish-overview';
import { PublishPanelTabs, type PublishTab } from './publish-panel-tabs';
import { usePublishing } from './publishing-context';
import {
  type ConfirmationTexts,
  canStillEndDeployment,
  type EndDeploymentAction,
  getActionToEndDeployment,
  getConfirmationTextsForEndingDeployment,
} from './run-texts';
import { useDeploymentActions } from './use-run-actions';
import './publish-panel.css';

/**
 * Members see this name for the publisher, because `viewer` describes themselves and not the
 * owner.
 */
const OWNER = { name: 'Owner' };

type PublishPanelProps = Pick<RightRailBodyProps, 'projectName' | 'isPanelActive' | 'viewer'> & {
  projectId: string;
};

/**
 * A question about ending a run. The action and its texts are fixed when the user asks, while the
 * run itself is looked up again at each render.
 */
interface Ending {
  id: string;
  kind: EndDeploymentAction['kind'];
  question: ConfirmationTexts;
}

function ProjectPublishes(props: PublishPanelProps) {
  const { projectId, projectName, isPanelActive, viewer } = props;
  const publishing = usePublishing();
  const { deployments, flow, focus } = publishing;
  const listedDeployments = useSyncExternalStore(deployments.subscribe, deployments.getState);
  const publish = useSyncExternalStore(flow.subscribe, flow.getState);
  const actions = useDeploymentActions(deployments, listedDeployments, publish.isPublishing);
  const { openSite } = useSidePanelBrowser();
  const picture = useAccountAvatar(viewer?.picture);
  const [ending, setEnding] = useState<Ending | null>(null);
  // Stores only the ID, so that the dialog always shows the latest log.
  const [logsId, setLogsId] = useState<string | null>(null);
  // Null for a null ID and for a run that is no longer listed. Both close the dialog that asks for
  // it.
  const find = (runId: string | null) => actions.shown.find(({ id }) => id === runId) ?? null;
  // Keeps the texts after `ending` has become null, so the dialog doesn't lose its content while
  // it closes.
  const lastEnding = useLastNonNullValue(ending);
  // Whether the question is still open. It closes if the deployment has changed so that the action is no longer
  // possible.
  const isAsking = ending !== null && canStillEndDeployment(find(ending.id), ending.kind);
  // Forgets the question for good. Otherwise, the dialog would open again by itself if the run
  // became active again. Setting state while rendering is fine here because the next render finds
  // null and stops.
  if (ending && !isAsking) setEnding(null);
  const live = actions.shown.find(isPublished);
  // The list starts with the latest run, so this is the latest one that is no longer active.
  const lastEnded = actions.shown.find((run) => !isDeploymentActive(run));
  const [chosenTab, setChosenTab] = useState<PublishTab>('overview');
  // After the app has been unpublished, its run still has the status `live` but no longer counts
  // as published. `live` is then undefined and `lastLive` is that run, so the environment tab
  // stays available.
  const lastLive = live ?? actions.shown.find(({ status }) => status === 'live');
  // Overrides the chosen tab without changing it. A request for the environment tab thus takes
  // effect once a run has been live.
  const tab = lastLive ? chosenTab : 'overview';

  // Set while rendering, not in an effect: effects run again when the side panel returns to this tool, which would
  // reset the tab that the user has chosen.
  const [lastFocus, setLastFocus] = useState<typeof focus | null>(null);
  // Compares objects, not contents: each new focus object counts as a request, even for the same
  // tab. The initial null makes the first render apply the current focus. A focus for another
  // project is remembered but doesn't switch the tab.
  if (focus !== lastFocus) {
    setLastFocus(focus);
    if (focus.projectId === projectId) setChosenTab(focus.tab);
  }

  // Refreshes each time the panel becomes active. The cleanup also runs when the panel is hidden
  // or unmounted, so the store doesn't take it for visible any longer.
  useEffect(() => {
    deployments.setVisible(isPanelActive);
    if (isPanelActive) void deployments.refresh();
    return () => deployments.setVisible(false);
  }, [deployments, isPanelActive]);

  // During a publish, the overview appears even before the list has loaded, so its progress can be
  // seen.
  if (!listedDeployments.isLoaded && !publish.isPublishing) {
    return <PanelSkeleton label="Loading publish history" variant="detail" />;
  }
  // Prefers the browser in the side panel, and passes the URL to the platform only if that browser
  // didn't open it.
  const open = async (url: string) => {
    const isOpened = await openSite(url);
    if (!isOpened) void platformCapabilities().publish.openProductionUrl(url);
  };
  // An error from ending a run or submitting input takes precedence over a publish error, which is
  // checked against the ID of the latest listed run. A failed refresh only marks the list as
  // stale. The viewer's own name replaces “You” if there is one.
  const overview = (
    <PublishOverview
      projectId={projectId}
      publishing={publishing}
      publisher={publishing.isOwner ? { name: 'You', ...viewer, picture } : OWNER}
      isLooking={publish.isLooking}
      notice={publish.notice}
      runs={actions.shown}
      context={actions.context}
      actionError={actions.error ?? publishFailureForLatest(publish, listedDeployments.runs[0]?.id)}
      isStale={listedDeployments.error !== null}
      onOpenPreview={(url) => void open(url)}
      onShowLogs={({ id }) => setLogsId(id)}
      isTooLate={actions.isTooLate}
      onDismissOutcome={actions.clearOutcome}
      onEnd={
        publishing.isOwner
          ? (run) => {
              // Removes the outcome of the previous action, so it can't be mistaken for the result
              // of this one.
              actions.clearOutcome();
              const { kind } = getActionToEndDeployment(run, actions.context);
              setEnding({
                id: run.id,
                kind,
                question: getConfirmationTextsForEndingDeployment(run, projectName),
              });
            }
          : null
      }
      onSubmitInput={actions.submitInput}
    />
  );
  return (
    <>
      <PublishPanelTabs
        active={tab}
        onChange={setChosenTab}
        overview={overview}
        environment={
          lastLive && (
            <PublishEnvironmentTab
              projectId={projectId}
              isOnline={live !== undefined}
              revision={`${live?.id} ${lastEnded?.id} ${focus.count}`}
              canChange={publishing.isOwner}
              isShown={tab === 'environment'}
              onUpdateQueued={() => void deployments.refresh()}
            />
          )
        }
      />
      <PublishLogsDialog run={find(logsId)} onClose={() => setLogsId(null)} />
      {lastEnding && (
        <ConfirmDialog
          open={isAsking}
          intent="danger"
          {...lastEnding.question}
          onCancel={() => setEnding(null)}
          onConfirm={() => {
            // Closes the dialog without waiting for the request. If that fails, the overview shows
            // the error.
            setEnding(null);
            void actions.end(lastEnding.id, lastEnding.kind);
          }}
        />
      )}
    </>
  );
}

/** The “Publish” tool: the project's address, its deployments and the app's environment. */
export function PublishPanel(props: RightRailBodyProps) {
  const { projectId, projectName, isPanelActive, viewer } = props;
  if (!projectId) {
    return <p className="right-rail__empty">Open a project to view its publish history.</p>;
  }
  // The key gives each project its own instance, so the chosen tab and open dialogs of one project
  // don't carry over to another. The hooks are in that component because they can't follow the
  // early return above.
  return (
    <ProjectPublishes key={projectId} {...{ projectId, projectName, isPanelActive, viewer }} />
  );
}
