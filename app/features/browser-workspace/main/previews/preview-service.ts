/*
 * Connects a workspace's saved preview configuration with the process manager that runs its
 * server. A start checks the shell approval, prepares the environment values, adds a package
 * installation if necessary and then hands the resulting configuration to the manager. The manager
 * reports back through one callback, which copies the new state into the workspace record,
 * schedules saving and notifies the window. The record is therefore the shared state: methods
 * change it first and build the returned snapshot from it afterwards. Most public operations wait
 * until the workspace state is ready before they look anything up.
 */
import { isDeepStrictEqual } from 'node:util';
import { isFolder } from '../../../../../base/node/is-folder';
import { sameLoopbackOrigin } from '../../../../shared/loopback-url';
import type { ShellDialogs, ShellWindow } from '../../../../shell';
import {
  BROWSER_WORKSPACE_IPC,
  type BrowserWorkspaceStateSnapshot,
} from '../../contract/browser-workspace';
import type {
  PreviewConfig,
  PreviewRuntimeRecord,
  ShellApprovalGrant,
  ShellApprovalRequest,
} from '../../contract/previews';
import type { SavedEnvRecords } from '../browser-workspace-persistence';
import type { BrowserWorkspaceRecord } from '../browser-workspace-types';
import { createPreviewUrlMatcher } from '../preview-addresses';
import type { PreviewPersistence, WorkspaceState } from '../workspace-state';
import { adaptPreviewConfigToFolder } from './configuration/move-config-to-folder';
import {
  assertShellConfigApprovedForRun,
  BrowserWorkspaceShellApprovalPolicy,
  isShellCommandApprovedByUser,
} from './configuration/shell-approval';
import {
  normalizePreviewConfigForSave,
  validatePreviewConfig,
  validatePreviewFolder,
} from './configuration/validate-preview-config';
import { EnvironmentValues, type EnvironmentValuesOptions } from './environment/environment-values';
import {
  addInstallCommandIfPackagesAreMissing,
  addPackageInstallCommand,
} from './package-installation';
import type { PreviewOperations, PreviewStartOptions } from './preview-operations';
import { createDefaultPreviewState } from './read-saved-preview';
import { PreviewRuntimeManager } from './server/preview-runtime-manager';

export interface PreviewServiceOptions extends EnvironmentValuesOptions {
  dialogs: Pick<ShellDialogs, 'showMessage'>;
  mainWindow(): ShellWindow | undefined;
}

const now = () => new Date().toISOString();

/** Returns whether anything other than the server's output has changed. */
const hasStatusChanged = (before: PreviewRuntimeRecord, after: PreviewRuntimeRecord) =>
  // New output always changes `updatedAt`. If `updatedAt` is unchanged, something else has changed: for example,
  // secrets were removed from earlier output.
  before.updatedAt === after.updatedAt ||
  before.phase !== after.phase ||
  before.expectedUrl !== after.expectedUrl ||
  before.isBuildingPage !== after.isBuildingPage ||
  before.lastError !== after.lastError ||
  before.lastExitCode !== after.lastExitCode;

/**
 * Manages the development server of each workspace, and the environment values that the server needs from the user.
 */
export class PreviewService implements PreviewOperations, PreviewPersistence {
  readonly environment: EnvironmentValues;
  private readonly manager: PreviewRuntimeManager;
  private readonly approvals: BrowserWorkspaceShellApprovalPolicy;

  constructor(
    private readonly state: WorkspaceState,
    private readonly options: PreviewServiceOptions,
    /** Called when a server has started, or when it has moved to another address while it was running. */
    private readonly onBegun: (workspaceId: string, from: string, to: string) => void,
  ) {
    this.approvals = new BrowserWorkspaceShellApprovalPolicy(options.dialogs, options.mainWindow);
    // The callback is an arrow function in a class field. Fields are initialized before the
    // constructor body runs, so it already exists here although it is declared further down, and
    // it keeps its `this`.
    this.manager = new PreviewRuntimeManager({ onStateChanged: this.handleStateChange });
    this.environment = new EnvironmentValues(state, this.manager, options);
  }

  async restore(
    saved: SavedEnvRecords,
    workspaces: readonly BrowserWorkspaceRecord[],
  ): Promise<void> {
    // The saved values have to be in place before the sensitive ones are refreshed for each
    // workspace.
    this.environment.hydrate(saved);
    await Promise.all(
      workspaces.map(async (workspace) => {
        // Turns a failure into a message, so that one workspace whose values can't be refreshed
        // doesn't keep the others from being restored. The message ends up in that workspace's
        // `lastError`.
        const error = await this.environment.refreshSensitiveValues(workspace).then(
          () => null,
          ({ message }: Error) => message,
        );
        const { workspaceId, previewRuntime } = workspace;
        const state = error ? { ...previewRuntime, lastError: error } : previewRuntime;
        if (state.phase !== 'unconfigured' || error) this.manager.setState(workspaceId, state);
      }),
    );
  }

  toRecords = (): SavedEnvRecords => this.environment.toRecords();

  /**
   * Throws if the workspace is missing or the folder is invalid, before any approval is requested.
   * The approval is requested for the validated folder, not for the raw `cwd`. The grant's token
   * can then be passed to `updatePreviewConfig`, which applies it to the configuration.
   */
  requestShellApproval = async ({
    workspaceId,
    cwd,
    command,
  }: ShellApprovalRequest): Promise<ShellApprovalGrant> => {
    await this.state.ready;
    const workspace = this.state.getWorkspace(workspaceId);
    if (!workspace) throw new Error('Browser workspace is unavailable.');
    const folder = validatePreviewFolder(workspace.canonicalProjectPath, cwd);
    if (folder.error) throw new Error(folder.error.message);
    return this.approvals.requestApproval(workspaceId, folder.value, command);
  };

  /**
   * Normalizes the configuration before validating it, and saves the value that the validation
   * returns instead of the caller's object. A missing workspace gives null, but an invalid
   * configuration throws an error and leaves the saved one untouched.
   */
  updatePreviewConfig = async (
    workspaceId: string,
    config: PreviewConfig,
    shellApprovalToken?: string,
  ): Promise<BrowserWorkspaceStateSnapshot | null> => {
    await this.state.ready;
    const workspace = this.state.getWorkspace(workspaceId);
    if (!workspace) return null;
    const normalizedConfig = normalizePreviewConfigForSave(config);
    const { value, error } = validatePreviewConfig(
      workspace.canonicalProjectPath,
      normalizedConfig,
    );
    if (error) throw new Error(error.message);
    return this.persistPreviewConfig(workspace, value, shellApprovalToken);
  };

  /** Saves a validated configuration. If it differs from the previous one, a running server is stopped first. */
  async persistPreviewConfig(
    workspace: BrowserWorkspaceRecord,
    config: PreviewConfig,
    shellApprovalToken?: string,
  ): Promise<BrowserWorkspaceStateSnapshot> {
    const { workspaceId, previewConfig } = workspace;
    const approvedConfig = this.approvals.applyShellApprovalToConfig(
      workspaceId,
      previewConfig,
      config,
      shellApprovalToken,
    );
    // Compares the configuration after the approval was applied, so a difference that comes from
    // the approval counts as a change too.
    const isChanged = !isSameConfig(previewConfig, approvedConfig);
    const { phase } = workspace.previewRuntime;
    if (isChanged && (phase === 'running' || phase === 'starting')) {
      const stopped = await this.manager.stop(workspaceId);
      // The new configuration must not be stored while the old server may still be running. The
      // error leaves the previous configuration in place.
      if (stopped.phase === 'failed') {
        throw new Error(stopped.lastError ?? 'Preview could not be stopped.');
      }
    }
    // `handleStateChange` compares a server's address with this one. If it were kept, a change
    // from port 3000 to 4000 would look like a running server that moved, and `onBegun` would
    // receive the address of the old configuration.
    if (isChanged) workspace.previewAddress = undefined;
    workspace.previewConfig = approvedConfig;
    // Read again here because stopping the server can replace the runtime record. The `phase` from
    // above may be outdated by now.
    const runtime = workspace.previewRuntime;
    // Without a change, the address of the runtime is kept. It can differ from the configured one:
    // a server configured for port 3000 may actually run on 3001.
    const { expectedUrl } = isChanged ? approvedConfig : runtime;
    this.manager.setState(
      workspaceId,
      runtime.phase === 'unconfigured'
        ? {
            ...createDefaultPreviewState(),
            phase: 'stopped',
            expectedUrl: approvedConfig.expectedUrl,
          }
        : { ...runtime, expectedUrl, updatedAt: now() },
    );
    return this.saveAndNotify(workspace);
  }

  /**
   * Stops the server while its configuration still exists. The workspace is looked up after that
   * wait, because it may have been removed in the meantime; the result is then null.
   */
  deletePreviewConfig = async (
    workspaceId: string,
  ): Promise<BrowserWorkspaceStateSnapshot | null> => {
    await this.stopPreview(workspaceId);
    const workspace = this.state.getWorkspace(workspaceId);
    if (!workspace) return null;
    workspace.previewConfig = null;
    this.manager.setState(workspaceId, createDefaultPreviewState());
    return this.saveAndNotify(workspace);
  };

  runPreview = (workspaceId: string, options?: PreviewStartOptions) =>
    this.startPreview(workspaceId, false, options);

  /**
   * Starts the preview when the user asks for it. If its shell command was copied from another folder, the user has
   * to approve it first.
   */
  runPreviewForUser = async (workspaceId: string): Promise<BrowserWorkspaceStateSnapshot> => {
    await this.state.ready;
    const workspace = this.state.getWorkspace(workspaceId);
    const config = workspace?.previewConfig;
    if (workspace && config?.shell && !isShellCommandApprovedByUser(config)) {
      const { cwd, shell } = config;
      const request = { workspaceId, cwd, command: shell.command };
      const { approvalToken } = await this.requestShellApproval(request);
      // Compares the objects themselves. If the configuration was replaced while the approval was
      // pending, the user approved a command that may no longer be the current one.
      if (workspace.previewConfig !== config) {
        throw new Error(
          'The preview’s settings changed before you approved its command. Start the preview again.',
        );
      }
      // The approval has to be stored before the start, because `startPreview` reads the
      // configuration from the workspace again and checks its approval there.
      await this.persistPreviewConfig(workspace, config, approvalToken);
    }
    return this.runPreview(workspaceId);
  };

  /**
   * Copies the configuration and environment values of a chat that moves to another folder of its project. Doesn't
   * start the preview there.
   */
  takeOver(workspace: BrowserWorkspaceRecord, config: PreviewConfig | null, from: string): void {
    const { previewConfig, previewRuntime, canonicalProjectPath: to } = workspace;
    if (!to) return;
    // Copies the environment values even if there is no preview yet, because a preview that is configured later needs
    // them too.
    this.environment.takeOver(workspace, from, to);
    // A different configuration that the workspace already has takes precedence over the copied
    // one.
    if (!config || (previewConfig && previewConfig !== config)) return;
    const movedConfig = adaptPreviewConfigToFolder(config, from, to);
    // The server's folder may not exist in the new checkout, for example if it was never
    // committed. The environment values have been copied by then, but the configuration is left
    // out.
    if (!isFolder(movedConfig.cwd)) return;
    workspace.previewConfig = movedConfig;
    // Tells `startPreview` to copy the previous environment values and to check for missing
    // packages. It stays set until a start succeeds.
    workspace.hasMovedPreview = true;
    if (previewRuntime.phase === 'unconfigured') {
      const { expectedUrl } = movedConfig;
      const state = { ...createDefaultPreviewState(), phase: 'stopped' as const, expectedUrl };
      this.manager.setState(workspace.workspaceId, state);
    }
    this.saveAndNotify(workspace);
  }

  restartPreview = (workspaceId: string, options?: PreviewStartOptions) =>
    this.startPreview(workspaceId, true, options);

  stopPreview = async (workspaceId: string): Promise<BrowserWorkspaceStateSnapshot | null> => {
    await this.state.ready;
    if (!this.state.getWorkspace(workspaceId)) return null;
    await this.manager.stop(workspaceId);
    return this.state.buildStateSnapshot(workspaceId);
  };

  /** Checks whether a server that wasn't started by Vostrel is still running. */
  async checkStatus({ workspaceId, previewConfig }: BrowserWorkspaceRecord): Promise<void> {
    if (previewConfig) await this.manager.status(workspaceId, previewConfig);
  }

  /**
   * Called when a page could not be loaded. If the page belongs to the preview, checks whether the server is still
   * running, because the user may have stopped it in a terminal.
   */
  handleLoadFailure(workspaceId: string, url: string): void {
    const workspace = this.state.getWorkspace(workspaceId);
    if (workspace && createPreviewUrlMatcher(workspace)(url)) void this.checkStatus(workspace);
  }

  /**
   * Stops the server and forgets its data, before the workspace is removed. Throws an error if the server can't be
   * stopped.
   */
  async remove(workspace: BrowserWorkspaceRecord): Promise<void> {
    // Has to come first: if the server can't be stopped, the error keeps the environment values
    // from being forgotten.
    await this.manager.remove(workspace.workspaceId);
    this.environment.forget(workspace);
  }

  stopAll = (): Promise<void> => this.manager.stopAll();

  async dispose(): Promise<void> {
    await this.manager.dispose();
    this.approvals.clear();
  }

  private async startPreview(
    workspaceId: string,
    isRestart: boolean,
    { openBrowser = true, dependencyRoot }: PreviewStartOptions = {},
  ): Promise<BrowserWorkspaceStateSnapshot> {
    await this.state.ready;
    const workspace = this.state.getWorkspace(workspaceId);
    const config = workspace?.previewConfig;
    if (!workspace || !config) throw new Error('Preview is not configured.');
    assertShellConfigApprovedForRun(config);
    if (workspace.hasMovedPreview) await this.environment.copyPreviousValues(workspace);
    await this.environment.refreshSensitiveValues(workspace);
    const literals = await this.environment.loadLiteralValues(workspace, config.cwd);
    // Neither `run` nor `restart` receives the environment values as an argument, so the manager
    // needs them beforehand.
    this.manager.setEnvironment(workspaceId, literals);
    // The extended configuration is used for this launch only; the workspace keeps the original,
    // so the installation command is never saved as the user's own. With `dependencyRoot`, a
    // missing lockfile makes the start fail. Without it, the server starts without an
    // installation.
    const launchedConfig = dependencyRoot
      ? await addPackageInstallCommand(config, dependencyRoot)
      : await addInstallCommandIfPackagesAreMissing(workspace, config);
    const { phase } = isRestart
      ? await this.manager.restart(workspaceId, launchedConfig)
      : await this.manager.run(workspaceId, launchedConfig);
    // After a failed start the flag remains, so the next attempt copies the values and checks the
    // packages again.
    if (phase === 'running') workspace.hasMovedPreview = false;
    if (phase === 'running' && openBrowser) {
      // A counter shows repeated starts, which a flag couldn't: two successful starts take it from
      // 4 to 6.
      workspace.previewOpenRevision += 1;
      return this.saveAndNotify(workspace);
    }
    return this.state.buildStateSnapshot(workspaceId);
  }

  /**
   * Call this after changing the workspace, since the returned snapshot is built right away.
   * Saving is only scheduled here, so the caller doesn't wait for it.
   */
  private saveAndNotify(workspace: BrowserWorkspaceRecord): BrowserWorkspaceStateSnapshot {
    workspace.updatedAt = now();
    this.state.schedulePersist();
    this.state.emitStateChanged(workspace.workspaceId);
    return this.state.buildStateSnapshot(workspace.workspaceId);
  }

  private handleStateChange = (workspaceId: string, state: PreviewRuntimeRecord): void => {
    const workspace = this.state.getWorkspace(workspaceId);
    if (!workspace) return;
    const before = workspace.previewRuntime;
    // Stored before the check below, so that later snapshots include new output even though the
    // window isn't notified about it.
    workspace.previewRuntime = state;
    // Don't notify the window about new output lines: it doesn't show them, and some servers print a lot.
    if (!hasStatusChanged(before, state)) return;
    workspace.updatedAt = state.updatedAt;
    this.state.schedulePersist();
    const change = { workspaceId, previewRuntime: state };
    this.options.send(BROWSER_WORKSPACE_IPC.previewStateChanged, change);
    const { phase, expectedUrl: address } = state;
    if (phase === 'running' && address) {
      // Without an earlier address, both arguments of `onBegun` are the current one, and the
      // comparison of origins finds no move.
      const last = workspace.previewAddress ?? address;
      workspace.previewAddress = address;
      // A server that was started elsewhere, such as in a terminal, doesn't count as begun when it
      // is detected. A later move from port 3000 to 3001 is still reported, even if the phase
      // stays "running".
      const hasBegun = before.phase !== 'running' && this.manager.ownsServer(workspaceId);
      if (hasBegun || !sameLoopbackOrigin(new URL(last), new URL(address))) {
        this.onBegun(workspaceId, last, address);
      }
    }
    this.state.emitStateChanged(workspaceId);
  };
}

/** Compares the configurations without regard to the order of their properties. */
function isSameConfig(one: PreviewConfig | null, other: PreviewConfig): boolean {
  // The round trip through JSON drops properties that are undefined, so `{ cwd, shell: undefined
  // }` equals `{ cwd }`. A missing configuration stays null and differs from any real one, so the
  // first save counts as a change.
  return isDeepStrictEqual(JSON.parse(JSON.stringify(one)), JSON.parse(JSON.stringify(other)));
}
