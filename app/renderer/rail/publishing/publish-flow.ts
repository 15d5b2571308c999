import type { PublishOutlook } from '../../../features/project-source/contract/publishing';
import {
  type DeploymentRun,
  isDeploymentActive,
} from '../../services/cloud/deployments/deployment-run';
import { failureText } from '../../services/cloud/errors/failure-text';
import { keptTexts } from '../../services/kept-texts/texts-of-account';
import { parseStoredRecord } from '../../services/navigation/window-storage';
import { showAlert } from '../../services/show-alert';
import { createSnapshotStore } from '../../services/snapshot-store';
import type { DeploymentStore } from './deployment-store';
import { tellOfSaved } from './run-texts';

/** What would be published now; null while nothing can be. */
export interface PublishPlace {
  projectId: string;
  projectName: string | null;
  /** The folder of the chat's work on this computer. */
  projectPath: string | null;
  /** Set when the chat works in the cloud, and is the user's own. */
  cloudConversationId: string | null;
  /** On which the work began. */
  baseBranch: string | null;
  /** Into which branch the work goes, when it stands on another one, as far as the chat's record says. */
  mergesInto: string | null;
}

interface PublishFailure {
  message: string;
  latestRunId: string | undefined;
}

interface PublishFlowState {
  /** It takes noticeably long to find out what would be published. */
  isLooking: boolean;
  isPublishing: boolean;
  /** Why the work on screen was not published. */
  failure: PublishFailure | null;
  /** What the user has to know although the publish goes on. */
  notice: string | null;
}

export interface PublishFlowInputs {
  deployments: DeploymentStore;
  /** Fails where there is nothing to publish; null where only the cloud can look. */
  look(place: PublishPlace): Promise<PublishOutlook | null>;
  /** What the live version has saved beside its code. */
  listSaved(projectId: string): Promise<string[]>;
  confirm(message: string, confirmLabel: string, intent: 'primary'): Promise<boolean>;
  /** Shows the panel in which the publish can be followed. */
  reveal(): void;
  /** Why the account may not publish the project; null when it may. */
  refusalFor(projectId: string): string | null;
  /** Hands the work to the deployment service; answers what the user has to know. */
  send(place: PublishPlace): Promise<string | null>;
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
/** An agent's first change gives its chat a folder of its own. */
const MOVED = 'The workspace changed while you were asked. Click Publish again.';

function tellOfChanges({ changes, isSent }: PublishOutlook): string {
  const sent = isSent ? ' and sent to GitHub' : '';
  if (!changes) return ` All of its files are committed first${sent}.`;
  const { names, count } = changes;
  if (count === 0) return '';
  const others = count > names.length ? ` and ${count - names.length} more` : '';
  return `\n\nThese are committed first${sent}: ${names.join(', ')}${others}.`;
}

/** The build comes after all that else happens to the work. */
function tellOfDoubt({ mergesInto }: PublishPlace, { changes }: PublishOutlook): string {
  const place = mergesInto ? `in ${mergesInto}` : changes?.count !== 0 && 'committed';
  const rest = place ? `, but the work stays ${place}` : '';
  return `\n\nOnly its build can tell whether this project is an app. If it is none, nothing goes online${rest}.`;
}

/** Whoever has committed something of his own may not know that this goes along. */
function tellOfMerge(into: string | null, takesAlong?: PublishOutlook['takesAlong']): string {
  const merge = into ? ` The work is merged into ${into}` : '';
  if (!takesAlong) return merge && `${merge}.`;
  const { branch, subjects, count } = takesAlong;
  const commits = count === 1 ? 'a commit' : `${count} commits`;
  const others = count > subjects.length ? ` and ${count - subjects.length} more` : '';
  const named = `${subjects.map((subject) => `“${subject}”`).join(', ')}${others}.`;
  if (!into) return ` It also sends ${commits} that GitHub lacks: ${named}`;
  return `${merge}, with ${commits} ${branch === into ? 'that GitHub lacks' : `of ${branch}`}: ${named}`;
}

function questionFor(
  asked: PublishPlace,
  outlook: PublishOutlook | null,
  savedNames: readonly string[],
) {
  const place = { ...asked, ...(outlook && { mergesInto: outlook.mergesInto }) };
  const { projectName, mergesInto } = place;
  const effect =
    'This saves and publishes the current workspace to its address on this computer. That address works while Vostrel runs.';
  const merge = tellOfMerge(mergesInto, outlook?.takesAlong);
  const changes = outlook ? tellOfChanges(outlook) : '';
  const doubt = outlook?.isApp === false ? tellOfDoubt(place, outlook) : '';
  const saved = savedNames.length > 0 ? `\n\n${tellOfSaved(savedNames)}` : '';
  return `Publish ${projectName || 'this project'}?\n\n${effect}${merge}${changes}${doubt}${saved}`;
}

/** One press of the button. */
interface Attempt {
  /** The newest run when it began: any other says how this attempt stands. */
  runBefore?: string;
}

/** Publishes what the user works on, one attempt at a time for each project. */
export class PublishFlow {
  private readonly state = createSnapshotStore(IDLE);
  private projectId: string | null = null;
  private place: PublishPlace | null = null;
  /** That of the project on screen; null while nothing is under way there. */
  private attempt: Attempt | null = null;
  /** What is being handed over, by its project: the user may come back to it. */
  private readonly sending = new Map<string, Attempt>();
  /** What was to be said while another project was on screen. */
  private readonly notices = new Map<string, string>();
  /** Of the project on screen, by its work: other chats have nothing to do with it. */
  private readonly failures = new Map<string, PublishFailure>();
  /** Where the last publish of each project came from, and the newest run before it. */
  private readonly folders = new Map<
    string,
    { path: string | null; runBefore: string | undefined }
  >();

  private isLeft = false;

  constructor(private readonly inputs: PublishFlowInputs) {}

  getState = () => this.state.getSnapshot();
  subscribe = (listener: () => void) => this.state.subscribe(listener);

  /** A question for another project is forgotten; what is being handed over there goes on. */
  enter(projectId: string | null, place: PublishPlace | null): void {
    this.isLeft = false;
    this.place = place;
    // A chat that was just opened has no project until it is known.
    if (projectId === null || projectId === this.projectId) {
      this.inputs.deployments.setAwaited(this.getState().isPublishing);
      const failure = (place && this.failures.get(workIn(place))) ?? null;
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
    if (!isPublishing) void this.tellOfInterrupted(projectId);
  }

  /** The user has logged out: how a publish ends is told at the next sign-in. */
  leave = () => {
    this.isLeft = true;
  };

  /** The attempt has no run yet that would say how it stands. */
  isQueuing = (runs: readonly DeploymentRun[]): boolean =>
    this.getState().isPublishing &&
    !runs.some(isDeploymentActive) &&
    (runs.length === 0 || runs[0]?.id === this.attempt?.runBefore);

  /** Where the work came from that failed in this run, or before it had one; null where it isn't known. */
  folderOf = (run: DeploymentRun | null): string | null => {
    const last = this.folders.get(this.projectId ?? '');
    if (!last) return null;
    const { runs } = this.inputs.deployments.getState();
    const place = runs.findIndex(({ id }) => id === run?.id);
    // Agents and other computers publish, too.
    return !run || runs[place + 1]?.id === last.runBefore ? last.path : null;
  };

  dismissNotice = () => this.state.publish((state) => ({ ...state, notice: null }));

  publish = async (): Promise<void> => {
    const { place, inputs } = this;
    if (!place || this.attempt) return;
    const attempt: Attempt = {};
    this.attempt = attempt;
    const isCurrent = () => this.attempt === attempt;
    try {
      const [outlook, saved] = await Promise.all([
        this.look(place, isCurrent),
        // A service that can't say it takes no publish either.
        inputs.listSaved(place.projectId).catch(() => []),
      ]);
      if (outlook === undefined || !isCurrent()) return;
      const isWanted = await inputs.confirm(
        questionFor(place, outlook, saved),
        'Publish',
        'primary',
      );
      if (!isWanted || !isCurrent()) return;
      this.noteFolder(place);
      inputs.reveal();
      if (!isSamePlace(place, this.place)) {
        this.fail(this.place ?? place, new Error(MOVED));
        return;
      }
      this.failures.delete(workIn(place));
      attempt.runBefore = inputs.deployments.latest()?.id;
      this.sending.set(place.projectId, attempt);
      const noted = { place, runBefore: attempt.runBefore };
      keptTexts().write('publish', place.projectId, JSON.stringify(noted));
      void keptTexts().save();
      this.state.publish({ ...IDLE, isPublishing: true });
      inputs.deployments.setAwaited(true);
      await this.send(place, attempt);
    } finally {
      this.end(place, attempt);
    }
  };

  private noteFolder({ projectId, projectPath }: PublishPlace): void {
    const runBefore = this.inputs.deployments.latest()?.id;
    this.folders.set(projectId, { path: projectPath, runBefore });
  }

  /** The next attempt can begin. */
  private end({ projectId }: PublishPlace, attempt: Attempt): void {
    if (this.isLeft) return;
    if (this.sending.get(projectId) === attempt) {
      this.sending.delete(projectId);
      keptTexts().write('publish', projectId, null);
    }
    if (this.attempt !== attempt) return;
    this.attempt = null;
    this.state.publish((state) => ({ ...state, isPublishing: false }));
    this.inputs.deployments.setAwaited(false);
  }

  /** Undefined where nothing can be published: then the panel says why. */
  private async look(place: PublishPlace, isCurrent: () => boolean) {
    const tell = (isLooking: boolean) =>
      isCurrent() && this.state.publish((state) => ({ ...state, isLooking }));
    const timer = setTimeout(tell, NOTICEABLE_MS, true);
    try {
      return await this.inputs.look(place);
    } catch (error) {
      if (!isCurrent()) return undefined;
      this.noteFolder(place);
      this.tell(place, error);
      return undefined;
    } finally {
      clearTimeout(timer);
      tell(false);
    }
  }

  private async send(place: PublishPlace, attempt: Attempt): Promise<void> {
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
        alertOf(place, error);
        return;
      }
      // Not after the list has come: without a connection that takes its time.
      this.end(place, attempt);
      this.tell(place, error);
      const failure = this.failures.get(workIn(place));
      await deployments.refresh();
      // A run from another computer may be there already, and says nothing of this one.
      if (failure && failure === this.failures.get(workIn(place))) this.fail(place, error);
    }
  }

  /** Neither the window nor the main process has heard how it ended. */
  private async tellOfInterrupted(projectId: string): Promise<void> {
    const { deployments } = this.inputs;
    const noted = parseStoredRecord(keptTexts().read('publish', projectId));
    if (!noted) return;
    await deployments.refresh();
    const { isLoaded, error } = deployments.getState();
    if (this.isLeft || this.projectId !== projectId || this.attempt || !isLoaded || error) return;
    keptTexts().write('publish', projectId, null);
    // Its run, or a newer one, says how things stand.
    if (deployments.latest()?.id !== noted.runBefore) return;
    this.tell(noted.place as PublishPlace, new Error(INTERRUPTED));
  }

  /** In the panel, unless the user has gone to other work meanwhile. */
  private tell(place: PublishPlace, error: unknown): void {
    this.fail(place, error);
    if (isSamePlace(place, this.place)) this.inputs.reveal();
    else alertOf(place, error);
  }

  private fail(place: PublishPlace, error: unknown): void {
    const latestRunId = this.inputs.deployments.latest()?.id;
    const failure = { message: failureText(error, NOT_QUEUED), latestRunId };
    this.failures.set(workIn(place), failure);
    if (isSamePlace(place, this.place)) this.state.publish((state) => ({ ...state, failure }));
  }
}

function alertOf({ projectName }: PublishPlace, error: unknown): void {
  const name = projectName || 'Your project';
  showAlert(`${name} was not published\n${failureText(error, NOT_QUEUED)}`);
}

const workIn = ({ cloudConversationId, projectPath }: PublishPlace): string =>
  cloudConversationId ?? projectPath ?? '';

const isSamePlace = (one: PublishPlace, other: PublishPlace | null): boolean =>
  one.projectId === other?.projectId && workIn(one) === workIn(other);

/** Null as soon as a newer publish says how things stand. */
export const publishFailureForLatest = (
  { failure }: PublishFlowState,
  latestRunId: string | undefined,
): string | null => (failure && failure.latestRunId === latestRunId ? failure.message : null);
