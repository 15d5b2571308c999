/*
 * Follows the handoff record of one conversation and starts, connects, restores or disconnects its
 * preview to match. A record enters through sync, run picks one branch for it, and the outcome
 * goes through show into the shared store. From there, show also updates the cloud preview
 * registry and sets the timer for the next sync, so a connected preview is checked again without
 * outside calls. The sequence number drops late results of cloud connections, and end stops the
 * timer and releases the connection.
 */
import { getErrorMessage } from '../../../../../base/common/message-of';
import { SharedFlights } from '../../../../../base/common/single-flight';
import type { PreviewConfig } from '../../../../features/browser-workspace/contract/previews';
import {
  isCloudAuthority,
  isHandoffInFlight,
  isMoveFromCloudToComputerComplete,
  type RuntimeHandoffStatus,
} from '../../../../shared/runtime-handoff';
import { type HandoffState, isConnected, type PreviewState } from '../../../handoff/handoff-state';
import {
  registerCloudPreview,
  unregisterCloudPreview,
} from '../../../services/links/cloud-preview-registry';
import {
  getBrowserWorkspacesApi,
  getCloudPreviewsApi,
} from '../../../services/platform/main-process';
import type { SnapshotStore } from '../../../services/snapshot-store';

const RESYNC_MS = 60_000;
const RETRY_MS = 5000;
const NOT_RESTARTED = 'Failed to restart the local preview.';
const NOT_READY = 'The local preview did not become ready.';

export interface PreviewOptions {
  /** The chat's folder on this computer. */
  projectPath: string | null;
  /** Whether the chat belongs to another person, so that the user can view its preview, but not start it. */
  viewOnly: boolean;
}

/** Keeps a conversation's preview running in the same place as the conversation: on this computer or in the cloud. */
export class PreviewSync {
  /** The number of the latest sync. Results of earlier syncs are ignored. */
  private sequence = 0;
  private readonly flights = new SharedFlights<void>();
  /**
   * While this is true, unforced syncs return at once, so that a timer or a new record can't start
   * a second connection in the middle of a refresh.
   */
  private isRefreshing = false;
  /**
   * Set when a move to this computer is noted or seen in flight. It is cleared after restoreLocal
   * has found the workspace, so an attempt that came too early is repeated by a later sync.
   */
  private owesLocalRestore = false;
  private returnedTo: string | null = null;
  /**
   * The local preview's configuration, which is needed to start the preview in the cloud after the chat has moved
   * there.
   */
  private sentRecipe: PreviewConfig | null = null;
  /**
   * The cloud URL that was registered last. It is kept here because the store may already hold
   * another URL when the old one has to be unregistered.
   */
  private registered: string | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly conversationId: string,
    private readonly store: SnapshotStore<HandoffState>,
    private readonly options: () => PreviewOptions,
  ) {}

  noteReturn(projectPath: string | null): void {
    this.owesLocalRestore = true;
    this.returnedTo = projectPath;
  }

  /**
   * Stores null if no workspace is found, and connect then starts the preview with useLocalConfig
   * false. A rejected lookup reaches the caller and leaves the earlier configuration in place.
   */
  async rememberPreviewConfig(projectPath: string): Promise<void> {
    this.sentRecipe = (await this.findWorkspace(projectPath))?.previewConfig ?? null;
  }

  async sync(record: RuntimeHandoffStatus, isForced = false): Promise<void> {
    if (this.isRefreshing && !isForced) return;
    const { handoff_id, phase, runtime_connected } = record;
    const { projectPath } = this.options();
    // A change of the phase, the connection or the folder gives a new key, so it isn't mistaken
    // for a sync that is already running. A forced sync has its own key for the same reason.
    const key = JSON.stringify([handoff_id, phase, runtime_connected, projectPath, isForced]);
    await this.flights.run(key, () => this.run(record, isForced));
  }

  /** Restarts the preview and returns its new URL. */
  async refresh(record: RuntimeHandoffStatus): Promise<string | null> {
    this.isRefreshing = true;
    try {
      return await this.restartPreview(record);
    } finally {
      this.isRefreshing = false;
    }
  }

  end(): void {
    // A connection attempt that is still running now fails its sequence check. Otherwise its
    // result would register the URL again and set a new timer.
    this.sequence += 1;
    clearTimeout(this.timer);
    this.unregister();
    void this.disconnect();
  }

  private async restartPreview(record: RuntimeHandoffStatus): Promise<string | null> {
    this.show({ cloudUrl: null, expectedUrl: null });
    if (isCloudAuthority(record)) {
      await this.disconnect();
      // Has to be forced, because isRefreshing is true here. The run handles its own errors, so
      // the result is read from the store, where cloudUrl is still null after a failed connection.
      await this.sync(record, true);
      return this.store.getSnapshot().preview.cloudUrl;
    }
    if (record.phase !== 'idle' || this.options().viewOnly) return null;
    await this.disconnect();
    await this.restoreLocal(NOT_READY);
    this.show({ opensByItself: false });
    return this.store.getSnapshot().preview.localUrl;
  }

  /**
   * Publishes first, because register and scheduleNext read the new state back from the store.
   */
  private show(change: Partial<PreviewState>): void {
    this.store.publish((state) => ({ ...state, preview: { ...state.preview, ...change } }));
    this.register();
    this.scheduleNext();
  }

  private async run(record: RuntimeHandoffStatus, isForced: boolean): Promise<void> {
    this.sequence += 1;
    const ownSequence = this.sequence;
    const show = (change: Partial<PreviewState>) => {
      if (this.sequence === ownSequence) this.show(change);
    };
    if (!isConnected(record)) show({ cloudUrl: null, expectedUrl: null, cloudError: null });
    if (record.phase !== 'idle') show({ localUrl: null, localError: null });
    try {
      // A connected record takes precedence. During a move, nothing is started or stopped, and
      // `||=` keeps a restore that is already owed even if the direction is not to_local.
      if (isConnected(record)) await this.connect(show, isForced);
      else if (isHandoffInFlight(record)) this.owesLocalRestore ||= record.direction === 'to_local';
      else if (isMoveFromCloudToComputerComplete(record)) await this.restoreAfterReturn();
      else await this.disconnect();
    } catch (error) {
      const cloudError =
        getErrorMessage(error) || 'The cloud preview connection failed unexpectedly.';
      // The error leaves cloudUrl as it was and makes scheduleNext use the short delay. If the
      // cloud doesn't have authority, the error is dropped.
      if (isCloudAuthority(record)) show({ cloudError });
    }
  }

  private async restoreAfterReturn(): Promise<void> {
    if (this.owesLocalRestore && !this.options().viewOnly) {
      const isRestored = await this.restoreLocal(NOT_RESTARTED);
      // Leaves before the disconnect, so the restore stays owed and the cloud preview stays
      // connected until a later sync finds the workspace.
      if (!isRestored) return;
      this.owesLocalRestore = false;
      this.show({ opensByItself: true });
    }
    await this.disconnect();
  }

  private async connect(
    show: (change: Partial<PreviewState>) => void,
    isForced: boolean,
  ): Promise<void> {
    const previews = getCloudPreviewsApi();
    if (!previews) return;
    const { projectPath, viewOnly } = this.options();
    const id = this.conversationId;
    const recipe = this.sentRecipe;
    const answer = viewOnly
      ? await previews.snapshot(id)
      : await previews.start({
          conversationId: id,
          projectPath,
          previewConfig: recipe,
          useLocalConfig: recipe !== null,
        });
    // An unavailable preview is not an error. With neither a URL nor an error in the store,
    // scheduleNext sets no timer.
    if (answer.success && answer.available === false) {
      show({ cloudUrl: null, expectedUrl: null, cloudError: null });
      return;
    }
    const state = answer.success ? answer.state : null;
    if (!answer.success || state?.phase !== 'running') {
      const reason = answer.success ? state?.lastError : answer.error;
      throw new Error(reason || 'The cloud preview did not become ready.');
    }
    const expectedUrl =
      state.expectedUrl ?? (answer.success && answer.config?.expectedUrl) ?? recipe?.expectedUrl;
    if (!expectedUrl) throw new Error('The running preview did not provide a URL.');
    const connection = await previews.connect({ conversationId: id });
    if (!connection.success || !connection.previewUrl) {
      const reason = connection.success ? '' : connection.error;
      throw new Error(reason || 'Failed to connect the cloud preview.');
    }
    // Cleared only after the connection has succeeded. If starting or connecting fails, the retry
    // sends the same configuration again.
    this.sentRecipe = null;
    const { previewUrl } = connection;
    // A forced run comes from a refresh and leaves opensByItself unchanged.
    show({
      cloudUrl: previewUrl,
      expectedUrl,
      cloudError: null,
      ...(!isForced && { opensByItself: true }),
    });
  }

  private disconnect = async (): Promise<void> => {
    await getCloudPreviewsApi()
      ?.disconnect(this.conversationId)
      .catch(() => {});
  };

  private async findWorkspace(projectPath: string) {
    const { conversationId } = this;
    const request = { conversationId, projectPath };
    const response = await getBrowserWorkspacesApi()?.resolveForConversation(request);
    return response?.success ? response.state : null;
  }

  /** Restores the preview on this computer. Returns false if the folder of the chat isn't known yet. */
  private async restoreLocal(fallbackError: string): Promise<boolean> {
    // The folder passed to noteReturn wins over the one from the options, which is used if that
    // was null.
    const projectPath = this.returnedTo ?? this.options().projectPath;
    const workspace = projectPath && (await this.findWorkspace(projectPath).catch(() => null));
    if (!projectPath || !workspace) return false;
    const { workspaceId } = workspace;
    const response = await getCloudPreviewsApi()
      ?.restoreLocal({ workspaceId, projectPath })
      .catch((error) => ({ success: false as const, error: getErrorMessage(error) }));
    // Returning true means that the workspace was found, not that the preview runs. A failed
    // restore, or a missing API, is shown as localError and is not owed any longer.
    if (response?.success) this.show({ localUrl: response.localUrl ?? null, localError: null });
    else this.show({ localUrl: null, localError: response?.error || fallbackError });
    return true;
  }

  private register(): void {
    const { cloudUrl, expectedUrl } = this.store.getSnapshot().preview;
    // Repeated syncs that bring the same URL keep the registration. This also covers the case
    // where both are null.
    if (cloudUrl === this.registered) return;
    this.unregister();
    if (!cloudUrl || !expectedUrl) return;
    registerCloudPreview(this.conversationId, { previewUrl: cloudUrl, expectedUrl });
    this.registered = cloudUrl;
  }

  private unregister(): void {
    if (this.registered) unregisterCloudPreview(this.conversationId, this.registered);
    this.registered = null;
  }

  private scheduleNext(): void {
    clearTimeout(this.timer);
    const { record, preview } = this.store.getSnapshot();
    // Without a connected record, or with nothing to check, the cleared timer isn't replaced. For
    // example, a failed connection is tried again after 5 seconds, and once that succeeds,
    // cloudError is null and the next sync comes after 60 seconds.
    if (!record || !isConnected(record) || !(preview.cloudUrl || preview.cloudError)) return;
    const again = () => {
      const { record: present } = this.store.getSnapshot();
      if (present) void this.sync(present);
    };
    this.timer = setTimeout(again, preview.cloudError ? RETRY_MS : RESYNC_MS);
  }
}
