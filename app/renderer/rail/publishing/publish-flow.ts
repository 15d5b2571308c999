import type { PublishPlan } from '../../../features/project-source/contract/publishing';
import {
  type DeploymentRun,
  isDeploymentActive,
} from '../../services/cloud/deployments/deployment-run';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';
import { parseStoredRecord } from '../../services/navigation/window-storage';
import { showAlert } from '../../services/show-alert';
import { createSnapshotStore } from '../../services/snapshot-store';
import type { DeploymentStore } from './deployment-store';
import { describeFilesLostOnPublish } from './run-texts';

export interface WorkToPublish {
  projectId: string;
  projectName: string | null;
  /** The folder in which the chat works, if it is on this computer. */
  projectPath: string | null;
  /** The ID of the chat if it works in the cloud and the user owns it, and null otherwise. */
  cloudConversationId: string | null;
  /** The branch from which the chat's work started. */
  baseBranch: string | null;
  /** The branch into which the work will be merged. Null if the chat works on that branch itself. */
  mergesInto: string | null;
}

interface PublishFailure {
  message: string;
  latestRunId: string | undefined;
}

interface PublishFlowState {
  /**
   * Whether to show that Vostrel is still determining what would be published. Stays false if that takes only a moment.
   */
  isLooking: boolean;
  isPublishing: boolean;
  /** Why the work of the chat on screen couldn't be published. */
  failure: PublishFailure | null;
  notice: string | null;
}

export interface PublishFlowInputs {
  deployments: DeploymentStore;
  /**
   * Returns what would be published, or null if only the cloud can determine that. Throws if there is nothing to
   * publish.
   */
  look(place: WorkToPublish): Promise<PublishPlan | null>;
  /**
   * Returns the names of the files that the published app has saved in its own folder. The next version won't have
   * them.
   */
  listSaved(projectId: string): Promise<string[]>;
  confirm(message: string, confirmLabel: string, intent: 'primary'): Promise<boolean>;
  /** Opens the panel that shows the progress of publishing. */
  reveal(): void;
  /** Returns why the account may not publish the project, or null if it may. */
  refusalFor(projectId: string): string | null;
  /** Publishes the files of a chat. Returns a message to show to the user, or null if there is none. */
  send(place: WorkToPublish): Promise<string | null>;
}

const NOTICEABLE_MS = 300;
const IDLE: PublishFlowState = {
  isLooking: false,
  isPublishing: false,
  failure: null,
  notice: null,
};
const NOT_QUEUED = 'Could not queue the publish.';
const INTERRUPTED =
  'The publish was interrupted when Vostrel closed or you logged out. Click Publish again.';
/**
 * Shown if the chat has moved to another folder while the user was asked for confirmation. A chat moves when its agent
 * first changes a file.
 */
const MOVED = 'This chat moved to another folder before you confirmed. Click Publish again.';

function describeCommit({ changes, isSent }: PublishPlan): string {
  const pushed = isSent ? ' and pushed to GitHub' : '';
  if (!changes) return `All files in the project will be committed${pushed}.`;
  const { names, count } = changes;
  if (count === 0) return '';
  const others = count > names.length ? ` and ${count - names.length} more` : '';
  return `These files will be committed${pushed}: ${names.join(', ')}${others}.`;
}

function describeUncertainBuild(mergesInto: string | null, { changes }: PublishPlan): string {
  const explanation =
    'Vostrel will build this project to check whether it is an app. If it isn’t an app, it won’t be published';
  if (mergesInto)
    return `${explanation}, but your changes will still be merged into ${mergesInto}.`;
  const hasChanges = changes?.count !== 0;
  return `${explanation}${hasChanges ? ', but your changes will still be committed' : ''}.`;
}

/**
 * Describes the merge. Also lists earlier commits of the user that will be published, because the user may not expect
 * that.
 */
function describeMerge(into: string | null, takesAlong?: PublishPlan['takesAlong']): string {
  if (!takesAlong) return into ? `Your changes will be merged into ${into}.` : '';
  const { branch, subjects, count } = takesAlong;
  const commits = count === 1 ? 'a commit' : `${count} commits`;
  const others = count > subjects.length ? ` and ${count - subjects.length} more` : '';
  const commitList = `${subjects.map((subject) => `“${subject}”`).join(', ')}${others}.`;
  if (!into) return `Vostrel will also push ${commits} not yet on GitHub: ${commitList}`;
  const otherCommits =
    branch === into ? `${commits} not yet on GitHub` : `${commits} from ${branch}`;
  return `Your changes will be merged into ${into}, together with ${otherCommits}: ${commitList}`;
}

const WILL_BE_PUBLISHED =
  'The app will be published to a URL that works only on this computer, and only while Vostrel is running.';

/**
 * Returns the text of the confirmation dialog that appears before publishing. It lists the publishing steps in the
 * order in which they run.
 */
function createConfirmationText(
  work: WorkToPublish,
  plan: PublishPlan | null,
  lostFileNames: readonly string[],
): string {
  const mergesInto = plan ? plan.mergesInto : work.mergesInto;
  return [
    `Publish ${work.projectName || 'this project'}?`,
    plan && describeCommit(plan),
    `${describeMerge(mergesInto, plan?.takesAlong)} ${WILL_BE_PUBLISHED}`.trim(),
    // If the plan hasn't identified the project as an app, warn that only a build can show whether it is one.
    plan?.isApp === false && describeUncertainBuild(mergesInto, plan),
    describeFilesLostOnPublish(lostFileNames),
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** An attempt to publish, from the click on the button until the cloud service has received the work. */
interface Attempt {
  /**
   * The ID of the latest deployment at the start of this attempt. While it is still the latest one, this attempt hasn't
   * created a deployment yet.
   */
  runBefore?: string;
}

/** Publishes the user's work. Each project can have only one attempt at a time. */
export class PublishFlow {
  private readonly state = createSnapshotStore(IDLE);
  private projectId: string | null = null;
  private place: WorkToPublish | null = null;
  private attempt: Attempt | null = null;
  private readonly sending = new Map<string, Attempt>();
  /** Messages to show when the user returns to a project, by project ID. */
  private readonly notices = new Map<string, string>();
  /**
   * The last publishing error of each chat, by the chat's folder or ID. Stored per chat, so that other chats of the
   * project don't show it.
   */
  private readonly failures = new Map<string, PublishFailure>();
  private readonly folders = new Map<
    string,
    { path: string | null; runBefore: string | undefined }
  >();

  private isLeft = false;

  constructor(private readonly inputs: PublishFlowInputs) {}

  getState = () => this.state.getSnapshot();
  subscribe = (listener: () => void) => this.state.subscribe(listener);

  enter(projectId: string | null, place: WorkToPublish | null): void {
    this.isLeft = false;
    this.place = place;
    // Keeps the current project while `projectId` is null, because the opened chat is still loading then.
    if (projectId === null || projectId === this.projectId) {
      this.inputs.deployments.setAwaited(this.getState().isPublishing);
      const failure = (place && this.failures.get(getWorkKey(place))) ?? null;
      if (failure !== this.getState().failure) {
        this.state.publish((state) => ({ ...state, failure }));
      }
      return;
    }
    this.projectId = projectId;
    this.failures.clear();
    this.attempt = this.sending.get(projectId) ?? null;
    const isPublishing = this.attempt !== null;
    const notice = this.notices.get(projectId) ?? null;
    this.notices.delete(projectId);
    this.state.publish({ ...IDLE, isPublishing, notice });
    this.inputs.deployments.setAwaited(isPublishing);
    if (!isPublishing) void this.reportInterruptedPublish(projectId);
  }

  handleLogout = () => {
    this.isLeft = true;
  };

  isWaitingForDeployment = (runs: readonly DeploymentRun[]): boolean =>
    this.getState().isPublishing &&
    !runs.some(isDeploymentActive) &&
    (runs.length === 0 || runs[0]?.id === this.attempt?.runBefore);

  /**
   * Returns the folder from which a deployment was published, or null if the folder is unknown. `run` is null if
   * publishing failed before there was a deployment.
   */
  findFolder = (run: DeploymentRun | null): string | null => {
    const lastPublish = this.folders.get(this.projectId ?? '');
    if (!lastPublish) return null;
    const { runs } = this.inputs.deployments.getState();
    const index = runs.findIndex(({ id }) => id === run?.id);
    return !run || runs[index + 1]?.id === lastPublish.runBefore ? lastPublish.path : null;
  };

  dismissNotice = () => this.state.publish((state) => ({ ...state, notice: null }));

  publish = async (): Promise<void> => {
    const { place, inputs } = this;
    if (!place || this.attempt) return;
    const attempt: Attempt = {};
    this.attempt = attempt;
    const isCurrent = () => this.attempt === attempt;
    try {
      const outlook = await this.findOutlook(place, isCurrent);
      if (!outlook || !isCurrent()) return;
      const isWanted = await inputs.confirm(
        createConfirmationText(place, outlook.plan, outlook.savedFiles),
        'Publish',
        'primary',
      );
      if (!isWanted || !isCurrent()) return;
      this.rememberFolder(place);
      inputs.reveal();
      if (!isSamePlace(place, this.place)) {
        this.storeFailure(this.place ?? place, new Error(MOVED));
        return;
      }
      this.failures.delete(getWorkKey(place));
      attempt.runBefore = inputs.deployments.latest()?.id;
      this.sending.set(place.projectId, attempt);
      const record = { place, runBefore: attempt.runBefore };
      getUnsentTexts().write('publish', place.projectId, JSON.stringify(record));
      void getUnsentTexts().save();
      this.state.publish({ ...IDLE, isPublishing: true });
      inputs.deployments.setAwaited(true);
      await this.send(place, attempt);
    } finally {
      this.end(place, attempt);
    }
  };

  private rememberFolder({ projectId, projectPath }: WorkToPublish): void {
    const runBefore = this.inputs.deployments.latest()?.id;
    this.folders.set(projectId, { path: projectPath, runBefore });
  }

  /** Marks an attempt to publish as finished, so that the next one can start. */
  private end({ projectId }: WorkToPublish, attempt: Attempt): void {
    if (this.isLeft) return;
    if (this.sending.get(projectId) === attempt) {
      this.sending.delete(projectId);
      getUnsentTexts().write('publish', projectId, null);
    }
    if (this.attempt !== attempt) return;
    this.attempt = null;
    this.state.publish((state) => ({ ...state, isPublishing: false }));
    this.inputs.deployments.setAwaited(false);
  }

  /**
   * Returns a preview of what would be published. If nothing can be published, shows the user why and returns
   * undefined.
   */
  private async findOutlook(place: WorkToPublish, isCurrent: () => boolean) {
    const setIsLooking = (isLooking: boolean) =>
      isCurrent() && this.state.publish((state) => ({ ...state, isLooking }));
    const timer = setTimeout(setIsLooking, NOTICEABLE_MS, true);
    try {
      const [plan, savedFiles] = await Promise.all([
        this.inputs.look(place),
        this.inputs.listSaved(place.projectId),
      ]);
      return { plan, savedFiles };
    } catch (error) {
      if (!isCurrent()) return undefined;
      this.rememberFolder(place);
      this.reportFailure(place, error);
      return undefined;
    } finally {
      clearTimeout(timer);
      setIsLooking(false);
    }
  }

  private async send(place: WorkToPublish, attempt: Attempt): Promise<void> {
    const { deployments, refusalFor, send } = this.inputs;
    const isCurrent = () => this.attempt === attempt;
    try {
      const refusal = refusalFor(place.projectId);
      if (refusal) throw new Error(refusal);
      const notice = await send(place);
      if (isCurrent()) this.state.publish((state) => ({ ...state, notice }));
      else if (notice) this.notices.set(place.projectId, notice);
      if (isCurrent()) await deployments.refresh();
    } catch (error) {
      if (this.isLeft) return;
      if (!isCurrent()) {
        showFailureAlert(place, error);
        return;
      }
      this.end(place, attempt);
      this.reportFailure(place, error);
      const failure = this.failures.get(getWorkKey(place));
      await deployments.refresh();
      // A failure is only shown for the deployment it was stored with. If the refresh found a newer deployment, store
      // the failure for that one too.
      if (failure && failure === this.failures.get(getWorkKey(place)))
        this.storeFailure(place, error);
    }
  }

  /** Shows an error if publishing was interrupted by a restart or logout before there was a deployment. */
  private async reportInterruptedPublish(projectId: string): Promise<void> {
    const { deployments } = this.inputs;
    const record = parseStoredRecord(getUnsentTexts().read('publish', projectId));
    if (!record) return;
    await deployments.refresh();
    const { isLoaded, error } = deployments.getState();
    const isOnScreen = !this.isLeft && this.projectId === projectId;
    const isListCurrent = isLoaded && !error;
    if (!isOnScreen || !isListCurrent || this.attempt) return;
    getUnsentTexts().write('publish', projectId, null);
    if (deployments.latest()?.id !== record.runBefore) return;
    this.reportFailure(record.place as WorkToPublish, new Error(INTERRUPTED));
  }

  /** Shows a failure in the panel, or as an alert if another chat or project is on screen. */
  private reportFailure(place: WorkToPublish, error: unknown): void {
    this.storeFailure(place, error);
    if (isSamePlace(place, this.place)) this.inputs.reveal();
    else showFailureAlert(place, error);
  }

  private storeFailure(place: WorkToPublish, error: unknown): void {
    const latestRunId = this.inputs.deployments.latest()?.id;
    const failure = { message: getFailureMessage(error, NOT_QUEUED), latestRunId };
    this.failures.set(getWorkKey(place), failure);
    if (isSamePlace(place, this.place)) this.state.publish((state) => ({ ...state, failure }));
  }
}

function showFailureAlert({ projectName }: WorkToPublish, error: unknown): void {
  const name = projectName || 'Your project';
  showAlert(`${name} was not published\n${getFailureMessage(error, NOT_QUEUED)}`);
}

const getWorkKey = ({ cloudConversationId, projectPath }: WorkToPublish): string =>
  cloudConversationId ?? projectPath ?? '';

const isSamePlace = (a: WorkToPublish, b: WorkToPublish | null): boolean =>
  a.projectId === b?.projectId && getWorkKey(a) === getWorkKey(b);

/** Returns why the last attempt to publish failed, or null if there has been a deployment since. */
export const publishFailureForLatest = (
  { failure }: PublishFlowState,
  latestRunId: string | undefined,
): string | null => (failure && failure.latestRunId === latestRunId ? failure.message : null);
