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
import type { PreviewMemory, WorkspaceState } from '../workspace-state';
import { withMissingPackages, withPackages } from './bootstrap-preview';
import { EnvironmentValues, type EnvironmentValuesOptions } from './environment/environment-values';
import type { PreviewOperations, PreviewStartOptions } from './preview-operations';
import { movedRecipe } from './recipe/moved-recipe';
import {
  normalizePreviewConfigForSave,
  validatePreviewConfig,
  validatePreviewFolder,
} from './recipe/preview-recipe';
import {
  assertShellConfigApprovedForRun,
  BrowserWorkspaceShellApprovalPolicy,
  isShellConfigApproved,
} from './recipe/shell-approval';
import { createDefaultPreviewState } from './saved-preview';
import { PreviewRuntimeManager } from './server/preview-runtime-manager';

export interface PreviewServiceOptions extends EnvironmentValuesOptions {
  dialogs: Pick<ShellDialogs, 'showMessage'>;
  mainWindow(): ShellWindow | undefined;
}

const now = () => new Date().toISOString();

/** Whether more has happened than that the server has printed something. */
const isNews = (one: PreviewRuntimeRecord, other: PreviewRuntimeRecord) =>
  // The same moment once more: a secret was taken out of its log.
  one.updatedAt === other.updatedAt ||
  one.phase !== other.phase ||
  one.expectedUrl !== other.expectedUrl ||
  one.lastError !== other.lastError ||
  one.lastExitCode !== other.lastExitCode;

/** The dev server of each workspace, and the values that it needs from the user. */
export class PreviewService implements PreviewOperations, PreviewMemory {
  readonly environment: EnvironmentValues;
  private readonly manager: PreviewRuntimeManager;
  private readonly approvals: BrowserWorkspaceShellApprovalPolicy;

  constructor(
    private readonly state: WorkspaceState,
    private readonly options: PreviewServiceOptions,
    /** A server answers anew, at the address where it was before or at another one. */
    private readonly onBegun: (workspaceId: string, from: string, to: string) => void,
  ) {
    this.approvals = new BrowserWorkspaceShellApprovalPolicy(options.dialogs, options.mainWindow);
    this.manager = new PreviewRuntimeManager({ onStateChanged: this.takeState });
    this.environment = new EnvironmentValues(state, this.manager, options);
  }

  async restore(
    saved: SavedEnvRecords,
    workspaces: readonly BrowserWorkspaceRecord[],
  ): Promise<void> {
    this.environment.hydrate(saved);
    await Promise.all(
      workspaces.map(async (workspace) => {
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

  updatePreviewConfig = async (
    workspaceId: string,
    config: PreviewConfig,
    shellApprovalToken?: string,
  ): Promise<BrowserWorkspaceStateSnapshot | null> => {
    await this.state.ready;
    const workspace = this.state.getWorkspace(workspaceId);
    if (!workspace) return null;
    const recipe = normalizePreviewConfigForSave(config);
    const { value, error } = validatePreviewConfig(workspace.canonicalProjectPath, recipe);
    if (error) throw new Error(error.message);
    return this.persistPreviewConfig(workspace, value, shellApprovalToken);
  };

  /** Takes a validated recipe. A server that runs by another one is stopped first. */
  async persistPreviewConfig(
    workspace: BrowserWorkspaceRecord,
    config: PreviewConfig,
    shellApprovalToken?: string,
  ): Promise<BrowserWorkspaceStateSnapshot> {
    const { workspaceId, previewConfig } = workspace;
    const recipe = this.approvals.applyShellApprovalToConfig(
      workspaceId,
      previewConfig,
      config,
      shellApprovalToken,
    );
    const isChanged = !isSameRecipe(previewConfig, recipe);
    const { phase } = workspace.previewRuntime;
    if (isChanged && (phase === 'running' || phase === 'starting')) {
      const stopped = await this.manager.stop(workspaceId);
      if (stopped.phase === 'failed') {
        throw new Error(stopped.lastError ?? 'Preview could not be stopped.');
      }
    }
    if (isChanged) workspace.previewAddress = undefined;
    workspace.previewConfig = recipe;
    const runtime = workspace.previewRuntime;
    const { expectedUrl } = isChanged ? recipe : runtime;
    this.manager.setState(
      workspaceId,
      runtime.phase === 'unconfigured'
        ? { ...createDefaultPreviewState(), phase: 'stopped', expectedUrl: recipe.expectedUrl }
        : { ...runtime, expectedUrl, updatedAt: now() },
    );
    return this.noteChange(workspace);
  }

  deletePreviewConfig = async (
    workspaceId: string,
  ): Promise<BrowserWorkspaceStateSnapshot | null> => {
    await this.stopPreview(workspaceId);
    const workspace = this.state.getWorkspace(workspaceId);
    if (!workspace) return null;
    workspace.previewConfig = null;
    this.manager.setState(workspaceId, createDefaultPreviewState());
    return this.noteChange(workspace);
  };

  runPreview = (workspaceId: string, options?: PreviewStartOptions) =>
    this.startPreview(workspaceId, false, options);

  /** He sees what runs, and agrees first to a shell command that came from another folder. */
  runPreviewForUser = async (workspaceId: string): Promise<BrowserWorkspaceStateSnapshot> => {
    await this.state.ready;
    const workspace = this.state.getWorkspace(workspaceId);
    const recipe = workspace?.previewConfig;
    if (workspace && recipe?.shell && !isShellConfigApproved(recipe)) {
      const { cwd, shell } = recipe;
      const wanted = { workspaceId, cwd, command: shell.command };
      const { approvalToken } = await this.requestShellApproval(wanted);
      if (workspace.previewConfig !== recipe) {
        throw new Error('The preview was changed meanwhile. Start it again.');
      }
      await this.persistPreviewConfig(workspace, recipe, approvalToken);
    }
    return this.runPreview(workspaceId);
  };

  /** A chat goes on in another folder of its project. Nothing starts there by itself. */
  takeOver(workspace: BrowserWorkspaceRecord, recipe: PreviewConfig | null, from: string): void {
    const { previewConfig, previewRuntime, canonicalProjectPath: to } = workspace;
    if (!to) return;
    // A server that is set up later needs them, too.
    this.environment.takeOver(workspace, from, to);
    if (!recipe || (previewConfig && previewConfig !== recipe)) return;
    const moved = movedRecipe(recipe, from, to);
    if (!isFolder(moved.cwd)) return;
    workspace.previewConfig = moved;
    workspace.hasMovedPreview = true;
    if (previewRuntime.phase === 'unconfigured') {
      const { expectedUrl } = moved;
      const state = { ...createDefaultPreviewState(), phase: 'stopped' as const, expectedUrl };
      this.manager.setState(workspace.workspaceId, state);
    }
    this.noteChange(workspace);
  }

  restartPreview = (workspaceId: string, options?: PreviewStartOptions) =>
    this.startPreview(workspaceId, true, options);

  stopPreview = async (workspaceId: string): Promise<BrowserWorkspaceStateSnapshot | null> => {
    await this.state.ready;
    if (!this.state.getWorkspace(workspaceId)) return null;
    await this.manager.stop(workspaceId);
    return this.state.buildStateSnapshot(workspaceId);
  };

  /** Looks once more at a server that somebody else has started. */
  async checkStatus({ workspaceId, previewConfig }: BrowserWorkspaceRecord): Promise<void> {
    if (previewConfig) await this.manager.status(workspaceId, previewConfig);
  }

  /** Before the workspace goes. Fails while its server can't be ended. */
  async remove(workspace: BrowserWorkspaceRecord): Promise<void> {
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
    const recipe = workspace?.previewConfig;
    if (!workspace || !recipe) throw new Error('Preview is not configured.');
    assertShellConfigApprovedForRun(recipe);
    if (workspace.hasMovedPreview) await this.environment.fillIn(workspace);
    await this.environment.refreshSensitiveValues(workspace);
    const literals = await this.environment.literalValues(workspace, recipe.cwd);
    this.manager.setEnvironment(workspaceId, literals);
    const launched = dependencyRoot
      ? await withPackages(recipe, dependencyRoot)
      : await withMissingPackages(workspace, recipe);
    const { phase } = isRestart
      ? await this.manager.restart(workspaceId, launched)
      : await this.manager.run(workspaceId, launched);
    if (phase === 'running') workspace.hasMovedPreview = false;
    if (phase === 'running' && openBrowser) {
      workspace.previewOpenRevision += 1;
      return this.noteChange(workspace);
    }
    return this.state.buildStateSnapshot(workspaceId);
  }

  private noteChange(workspace: BrowserWorkspaceRecord): BrowserWorkspaceStateSnapshot {
    workspace.updatedAt = now();
    this.state.schedulePersist();
    this.state.emitStateChanged(workspace.workspaceId);
    return this.state.buildStateSnapshot(workspace.workspaceId);
  }

  private takeState = (workspaceId: string, state: PreviewRuntimeRecord): void => {
    const workspace = this.state.getWorkspace(workspaceId);
    if (!workspace) return;
    const before = workspace.previewRuntime;
    workspace.previewRuntime = state;
    // Some servers print a lot, and no screen shows it.
    if (!isNews(before, state)) return;
    workspace.updatedAt = state.updatedAt;
    this.state.schedulePersist();
    const change = { workspaceId, previewRuntime: state };
    this.options.send(BROWSER_WORKSPACE_IPC.previewStateChanged, change);
    const { phase, expectedUrl: address } = state;
    if (phase === 'running' && address) {
      const last = workspace.previewAddress ?? address;
      workspace.previewAddress = address;
      const hasBegun = before.phase !== 'running' && this.manager.ownsServer(workspaceId);
      if (hasBegun || !sameLoopbackOrigin(new URL(last), new URL(address))) {
        this.onBegun(workspaceId, last, address);
      }
    }
    this.state.emitStateChanged(workspaceId);
  };
}

/** Whatever the order of their fields. */
function isSameRecipe(one: PreviewConfig | null, other: PreviewConfig): boolean {
  return isDeepStrictEqual(JSON.parse(JSON.stringify(one)), JSON.parse(JSON.stringify(other)));
}
