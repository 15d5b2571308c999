import type { BrowserWorkspaceStateSnapshot } from '../../contract/browser-workspace';
import type { PreviewConfig } from '../../contract/previews';

export interface PreviewStartOptions {
  /** True unless told otherwise: the window shows the page once it is ready. */
  openBrowser?: boolean;
  /** The folder whose packages are installed first, for a checkout that has only its files yet. */
  dependencyRoot?: string;
}

/** What others do with a workspace's dev server. A server that fails to start fails no call. */
export interface PreviewOperations {
  runPreview(
    workspaceId: string,
    options?: PreviewStartOptions,
  ): Promise<BrowserWorkspaceStateSnapshot>;
  restartPreview(
    workspaceId: string,
    options?: PreviewStartOptions,
  ): Promise<BrowserWorkspaceStateSnapshot>;
  /** Null for an unknown workspace. */
  stopPreview(workspaceId: string): Promise<BrowserWorkspaceStateSnapshot | null>;
  /** Stops the server first where the recipe changes it. Null for an unknown workspace. */
  updatePreviewConfig(
    workspaceId: string,
    config: PreviewConfig,
    shellApprovalToken?: string,
  ): Promise<BrowserWorkspaceStateSnapshot | null>;
}
