/**
 * The doors to the main process, one for each thing that it looks after; what every screen may do
 * with files and git has its own, `platformService`. An ordinary browser has no main process, and
 * no door.
 */
type Bridge = NonNullable<Window['DesktopBridge']>;

export const isInApplication = (): boolean => window.DesktopBridge !== undefined;

/** Ends the whole application and starts it anew; an ordinary browser loads the page again. */
export async function restartApplication(): Promise<void> {
  const restart = window.DesktopBridge?.restartApp;
  if (restart) await restart();
  else window.location.reload();
}

/** Leaves the application for the user's browser; an ordinary browser goes there itself. */
export async function openInBrowser(url: string): Promise<void> {
  const bridge = window.DesktopBridge;
  if (!bridge) {
    window.location.assign(url);
    return;
  }
  const answer = await bridge.openExternal(url);
  if (!answer.success) throw new Error(answer.error);
}

export const applicationWindow = () => window.DesktopBridge?.window;

/** What the system draws follows the mode itself, and so the system where the mode does. */
export function setThemeSource(mode: Parameters<Bridge['setThemeSource']>[0]): void {
  // Only a window's frame would keep its look.
  Promise.resolve(window.DesktopBridge?.setThemeSource?.(mode)).catch(() => {});
}

/** Pressed while a page in the in-app browser has the keys; undefined where no main process hears them. */
export const onCloseTabShortcut = (
  ...listener: Parameters<Bridge['onCloseTabShortcut']>
): (() => void) | undefined => window.DesktopBridge?.onCloseTabShortcut?.(...listener);

export const onOpenSettingsShortcut = (listener: () => void): (() => void) | undefined =>
  window.DesktopBridge?.onOpenSettingsShortcut?.(listener);

/** Sign-ins that go on in the user's browser. */
export const desktopAuth = () => window.DesktopBridge?.auth;

export const diagnostics = () => window.DesktopBridge?.diagnostics;

/** The keys and sign-ins for model providers that this computer has. */
export const machineCredentials = () => window.DesktopBridge?.credentials;

/** How this computer is made ready to run agents. */
export const desktopSetup = () => window.DesktopBridge?.desktopSetup;

/** The agent runtime of this computer. */
export type LocalRuntime = Pick<
  Bridge,
  | 'sidecar'
  | 'getStatus'
  | 'onReady'
  | 'onDisconnect'
  | 'onReconnecting'
  | 'onReconnected'
  | 'onRuntimeAvailability'
  | 'registerToolCallOwner'
>;

export const localRuntime = (): LocalRuntime | undefined => window.DesktopBridge;

/** The commands that agents leave running on this computer. */
export const backgroundCommands = ():
  | Pick<
      Bridge,
      | 'listBackgroundTasks'
      | 'onTaskEvent'
      | 'subscribeTaskOutput'
      | 'unsubscribeTaskOutput'
      | 'stopBackgroundTask'
    >
  | undefined => window.DesktopBridge;

/** Hears each time that the agent runtime has its connection, at first and again. */
export function onRuntimeConnected(listener: () => void): () => void {
  const runtime = localRuntime();
  const ends = runtime ? [runtime.onReady(listener), runtime.onReconnected(listener)] : [];
  return () => {
    for (const end of ends) end();
  };
}

/** The folders in which the user's projects lie. */
export const projectFolders = ():
  | Pick<
      Bridge,
      | 'registerProjectPath'
      | 'getProjectCheckoutRegistration'
      | 'linkProjectCheckout'
      | 'cloneSharedProjectCheckout'
      | 'disconnectProject'
    >
  | undefined => window.DesktopBridge;

/** Lets the user choose a folder, or makes one. */
export const newProjectFolders = ():
  | Pick<Bridge['session'], 'pickFolder' | 'createProjectFolder' | 'validateProjectName'>
  | undefined => window.DesktopBridge?.session;

/** The pages that are open beside the chats. */
export const browserWorkspaces = () => window.DesktopBridge?.browserWorkspace;

/** What runs in the cloud sandboxes of chats. */
export const cloudPreviews = () => window.DesktopBridge?.cloudPreview;

/** The moves of chats between this computer and the cloud. */
export const runtimeHandoffs = () => window.DesktopBridge?.runtimeHandoff;

/** Where the code of projects is kept, and its backups. */
export const codeBackups = ():
  | Pick<
      Bridge,
      | 'custodyProbe'
      | 'custodyGetState'
      | 'onCustodyStateChanged'
      | 'custodyRequestBackup'
      | 'ensureGitHubRepo'
      | 'syncGitHubRepo'
      | 'githubIntegration'
    >
  | undefined => window.DesktopBridge;

/** What was merged, and the projects' own folders. */
export const mergedWork = (): Pick<Bridge, 'followMerges' | 'onProjectFolderNotice'> | undefined =>
  window.DesktopBridge;

/** New versions of the application. */
export const appUpdates = () => window.DesktopBridge?.updates;
