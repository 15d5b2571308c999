/*
 * Draws a project's deployments as a four-column table in which a row can open to show the stages
 * of its deployment. The table itself remembers only which row is open and which run was newest.
 * The runs, the selection and the actions come in as props and pass through the row component to
 * the menu and the stage list. Labels and statuses are worked out from the run on each render, so
 * a changed run is enough to update its row. While a new publish has no run yet, a placeholder row
 * with pending stages stands above the others.
 */
import { ChevronDown, ChevronRight, Ellipsis } from 'lucide-react';
import { useState } from 'react';
import { BusyRing } from '../../identity/busy-ring';
import { PersonAvatar } from '../../identity/person-avatar';
import {
  Badge,
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  Icon,
} from '../../kit';
import type { RailViewer } from '../../screen-interfaces';
import {
  type DeploymentRun,
  isDeploymentActive,
  isPublished,
} from '../../services/cloud/deployments/deployment-run';
import { buildDeploymentSteps, type DeploymentStep, isProvisioningUrl } from './deployment-steps';
import { PublishStepList } from './publish-step-list';
import {
  deploymentStatusText,
  deploymentVersionLabel,
  formatRunTimestamp,
  getActionToEndDeployment,
  getDeployedAppUrl,
  getStatusCategory,
  type PublishingActivity,
} from './run-texts';

/**
 * The actions that the table hands back to its owner. The table calls them with a URL or a run and
 * doesn't wait for a result.
 */
export interface RunHandlers {
  onOpenPreview(url: string): void;
  /** Asks for confirmation, and then ends the deployment. Null if the user isn't allowed to. */
  onEnd: ((run: DeploymentRun) => void) | null;
  onShowLogs(run: DeploymentRun): void;
}

/** The steps that are shown until the deployment of a new version has started. */
const PENDING_STEPS = buildDeploymentSteps({
  status: 'queued',
  deployed: false,
  platformUrlExpected: false,
}).map((step): DeploymentStep => ({ ...step, state: 'pending' }));

interface HistoryProps extends RunHandlers {
  /**
   * Must be ordered from newest to oldest, because the table takes the first entry as the newest
   * run and opens its row.
   */
  runs: readonly DeploymentRun[];
  context: PublishingActivity;
  publisher: RailViewer;
  /** Whether the user has published something whose deployment isn't in the list yet. */
  isPublishPending: boolean;
  /**
   * Guards the message for an empty table. While this is false, an empty list shows no rows at all
   * instead of claiming that nothing has been published.
   */
  isUpToDate: boolean;
  /**
   * Marks the version button of one run as pressed. Selecting a run is separate from opening its
   * stages, so the selected row and the open row can differ.
   */
  selectedId: string | null;
  onSelect(runId: string): void;
}

const Publisher = ({ publisher }: Pick<HistoryProps, 'publisher'>) => (
  <span className="publish-history__person">
    <PersonAvatar name={publisher.name} seed={publisher.seed} src={publisher.picture} size="sm" />
    <span>{publisher.name}</span>
  </span>
);

/**
 * The tone serves two purposes: it goes into `data-tone` for styling, and the value `running` also
 * adds the busy ring. The placeholder row in the table repeats this markup by hand, so a change
 * here is needed there too.
 */
function RunStatus({ run }: { run: DeploymentRun }) {
  const tone = getStatusCategory(run);
  return (
    <span className="run-status" data-tone={tone}>
      {tone === 'running' && <BusyRing />}
      {deploymentStatusText(run)}
    </span>
  );
}

function RunMenu({
  run,
  context,
  onOpenPreview,
  onEnd,
}: Pick<HistoryProps, 'context' | 'onOpenPreview' | 'onEnd'> & { run: DeploymentRun }) {
  // Without a URL the menu item stays visible but disabled, with a reason. The check in `onSelect`
  // also narrows the type before the URL is passed on.
  const preview = getDeployedAppUrl(run);
  // An undefined `refusal` means that the deployment can be ended. Otherwise the text disables the
  // item and is shown as the reason. This differs from a null `onEnd`, which removes the item and
  // its separator altogether.
  const { label, refusal } = getActionToEndDeployment(run, context);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="icon-xs"
          className="icon-button"
          aria-label={`More actions for ${deploymentVersionLabel(run)}`}
        >
          <Icon icon={Ellipsis} />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuItem
          disabled={!preview}
          disabledReason="This version isn’t online, so it can’t be opened."
          onSelect={() => preview && onOpenPreview(preview)}
        >
          Open Preview
        </DropdownMenuItem>
        {onEnd && (
          <>
            <DropdownMenuSeparator />
            <DropdownMenuItem
              variant="destructive"
              disabled={refusal !== undefined}
              disabledReason={refusal}
              onSelect={() => onEnd(run)}
            >
              {label}
            </DropdownMenuItem>
          </>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

interface StagesProps {
  version: string;
  steps: DeploymentStep[];
  hasLog: boolean;
  isOver?: boolean;
  /**
   * Optional because the placeholder row has no run whose logs could be shown. That row passes
   * `hasLog={false}`, which disables the button.
   */
  onShowLogs?(): void;
}

/**
 * The stages are a table row of their own, so `colSpan` has to match the number of columns in the
 * header. `isOver` only chooses the explanation on the disabled log button: an ended run without
 * output won't get any, while a run in progress, or the placeholder that leaves `isOver` out, may
 * still produce some.
 */
const Stages = ({ version, steps, hasLog, isOver: hasEnded, onShowLogs }: StagesProps) => (
  <tr className="publish-history__stages">
    <td colSpan={4}>
      <PublishStepList label={`Publish stages for ${version}`} steps={steps} />
      <Button
        variant="link"
        size="xs"
        disabled={!hasLog}
        disabledReason={
          hasEnded
            ? 'There are no logs for this publish.'
            : 'Logs will appear once this publish starts producing output.'
        }
        onClick={onShowLogs}
      >
        View logs
      </Button>
    </td>
  </tr>
);

/**
 * Returns one or two table rows in a fragment, because the stages have to follow directly after
 * the row of their run. The handlers stay together in `props`, so that they can be spread into the
 * menu.
 */
function RunRows({
  run,
  isOpen,
  onToggle,
  ...props
}: Omit<HistoryProps, 'runs' | 'isPublishPending' | 'isUpToDate'> & {
  run: DeploymentRun;
  isOpen: boolean;
  onToggle(): void;
}) {
  const { publisher, selectedId, onSelect, onShowLogs } = props;
  const version = deploymentVersionLabel(run);
  // A run with the status `live` that `isPublished` rejects gets plain status text instead of a
  // toggle. `isOpen` comes first so that a row that is already open keeps the button that closes
  // it.
  const hasStages = isOpen || run.status !== 'live' || isPublished(run);
  return (
    <>
      <tr>
        <td>
          <span className="publish-version">
            <button
              type="button"
              aria-pressed={run.id === selectedId}
              onClick={() => onSelect(run.id)}
            >
              {version}
            </button>
            {isPublished(run) && !isProvisioningUrl(run) && <Badge data-tone="success">Live</Badge>}
          </span>
          <time dateTime={run.createdAt}>{formatRunTimestamp(run.createdAt)}</time>
        </td>
        <td>
          <Publisher publisher={publisher} />
        </td>
        <td>
          {hasStages ? (
            <button
              type="button"
              className="publish-history__toggle"
              aria-expanded={isOpen}
              aria-label={`${deploymentStatusText(run)} publish progress`}
              onClick={onToggle}
            >
              <RunStatus run={run} />
              <Icon icon={isOpen ? ChevronDown : ChevronRight} size={14} />
            </button>
          ) : (
            <RunStatus run={run} />
          )}
        </td>
        <td>
          <RunMenu run={run} {...props} />
        </td>
      </tr>
      {isOpen && (
        <Stages
          version={version}
          steps={buildDeploymentSteps(run)}
          hasLog={Boolean(run.runnerOutput)}
          isOver={!isDeploymentActive(run)}
          onShowLogs={() => onShowLogs(run)}
        />
      )}
    </>
  );
}

/** The project's deployments, whether they succeeded or not. */
export function PublishHistory({ runs, isPublishPending, isUpToDate, ...props }: HistoryProps) {
  const [newest = null] = runs;
  // The initial value counts only on the first render: a newest run that is still active starts
  // open, and one that has ended starts closed.
  const [openRunId, setOpenRunId] = useState(
    newest && isDeploymentActive(newest) ? newest.id : null,
  );
  const [lastNewestId, setLastNewestId] = useState(newest?.id);
  // Opens the row of a run that has just become the newest. If the list goes from b, a to c, b, a,
  // then c opens and whichever row was open closes. Setting state while rendering makes React
  // render again before it shows the outdated row. Storing the new ID first makes the condition
  // false on that next pass, which prevents an endless loop. An empty list changes nothing.
  if (newest && newest.id !== lastNewestId) {
    setLastNewestId(newest.id);
    setOpenRunId(newest.id);
  }
  return (
    <table className="publish-history" aria-label="Publish history">
      <thead>
        <tr>
          <th>Commit / Version</th>
          <th>Published by</th>
          <th>Status</th>
          <th>
            <span className="visually-hidden">Actions</span>
          </th>
        </tr>
      </thead>
      <tbody>
        {isPublishPending && (
          <>
            <tr>
              <td>
                <span className="publish-version">New version</span>
                <time>Today</time>
              </td>
              <td>
                <Publisher publisher={props.publisher} />
              </td>
              <td>
                <span className="run-status" data-tone="running">
                  <BusyRing />
                  Queuing…
                </span>
              </td>
              <td />
            </tr>
            <Stages version="New version" steps={PENDING_STEPS} hasLog={false} />
          </>
        )}
        {runs.map((run) => (
          <RunRows
            key={run.id}
            run={run}
            isOpen={!isPublishPending && openRunId === run.id}
            onToggle={() => setOpenRunId((open) => (open === run.id ? null : run.id))}
            {...props}
          />
        ))}
        {isUpToDate && !isPublishPending && runs.length === 0 && (
          <tr>
            <td colSpan={4} className="publish-history__empty">
              No published versions yet.
            </td>
          </tr>
        )}
      </tbody>
    </table>
  );
}
