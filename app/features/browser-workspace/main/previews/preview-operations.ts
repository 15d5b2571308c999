import type { BrowserWorkspaceStateSnapshot } from '../../contract/browser-workspace';
import type { PreviewConfig } from '../../contract/previews';

export interface PreviewStartOptions {
  /** Whether the window shows the page once the server is ready. Defaults to true. */
  openBrowser?: boolean;
  /** The folder of a new checkout. Its packages have to be installed before the server starts. */
  dependencyRoot?: string;
}

/**
 * The operations on a workspace's preview that other parts of the application use. If the server fails to start, the
 * returned state contains the error, and the call succeeds.
 */
export interface PreviewOperations {
  runPreview(
    workspaceId: string,
    options?: PreviewStartOptions,
  ): Promise<BrowserWorkspaceStateSnapshot>;
  restartPreview(
    workspaceId: string,
    options?: PreviewStartOptions,
  ): Promise<BrowserWorkspaceStateSnapshot>;
  /** Returns null if the workspace doesn't exist. */
  stopPreview(workspaceId: string): Promise<BrowserWorkspaceStateSnapshot | null>;
  /** Stops a running server if the configuration changes. Returns null if the workspace doesn't exist. */
  updatePreviewConfig(
    workspaceId: string,
    config: PreviewConfig,
    shellApprovalToken?: string,
  ): Promise<BrowserWorkspaceStateSnapshot | null>;
}
