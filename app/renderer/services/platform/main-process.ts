/**
 * The API of the main process. In an ordinary browser, it doesn't exist, and most functions below return undefined. For
 * common operations on files and git, use `platformService` instead.
 */
type Bridge = NonNullable<Window['DesktopBridge']>;

export const isDesktopApplication = (): boolean => window.DesktopBridge !== undefined;

/** Restarts the whole application. In an ordinary browser, reloads the page. */
export async function restartApplication(): Promise<void> {
  const restart = window.DesktopBridge?.restartApp;
  if (restart) await restart();
  else window.location.reload();
}

/**
 * Opens the address in the user's browser. If the page itself runs in an ordinary browser, navigates to the address.
 */
export async function openInBrowser(url: string): Promise<void> {
  const bridge = window.DesktopBridge;
  if (!bridge) {
    window.location.assign(url);
    return;
  }
  const answer = await bridge.openExternal(url);
  if (!answer.success) throw new Error(answer.error);
}

export const getDesktopWindowApi = () => window.DesktopBridge?.window;

/** Sets whether native elements such as the window's frame are light, dark, or follow the system. */
export function setThemeSource(mode: Parameters<Bridge['setThemeSource']>[0]): void {
  // Ignores errors, because their only effect is that native elements such as the window's frame keep their old colors.
  Promise.resolve(window.DesktopBridge?.setThemeSource?.(mode)).catch(() => {});
}

/**
 * Calls the listener when the user presses the shortcut for closing a tab while a page in the built-in browser has the
 * focus. The window itself doesn't receive such key presses.
 */
export const onCloseTabShortcut = (
  ...listener: Parameters<Bridge['onCloseTabShortcut']>
): (() => void) | undefined => window.DesktopBridge?.onCloseTabShortcut?.(...listener);

export const onOpenSettingsShortcut = (listener: () => void): (() => void) | undefined =>
  window.DesktopBridge?.onOpenSettingsShortcut?.(listener);

/** Returns the API for signing in through an external browser. */
export const getSignInApi = () => window.DesktopBridge?.auth;

export const diagnostics = () => window.DesktopBridge?.diagnostics;

/** Returns the API that manages this computer's API keys and sign-ins for model providers. */
export const getCredentialsApi = () => window.DesktopBridge?.credentials;

/** Returns the API that prepares this computer for running agents. */
export const desktopSetup = () => window.DesktopBridge?.desktopSetup;

/** The API of this computer's agent runtime. */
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

export const getAgentRuntimeApi = (): LocalRuntime | undefined => window.DesktopBridge;

/** Returns the API for commands that agents have left running in the background on this computer. */
export const getBackgroundCommandsApi = ():
  | Pick<
      Bridge,
      | 'listBackgroundTasks'
      | 'onTaskEvent'
      | 'subscribeTaskOutput'
      | 'unsubscribeTaskOutput'
      | 'stopBackgroundTask'
    >
  | undefined => window.DesktopBridge;

/**
 * Calls the listener each time this part of the agent runtime's status becomes true. Also calls it at the first report
 * after subscribing if it is already true.
 */
function onRuntimeStatusTrue(
  name: 'runtimeConnected' | 'hostActionsAvailable',
  listener: () => void,
): () => void {
  let wasTrue = false;
  const unsubscribe = getAgentRuntimeApi()?.onRuntimeAvailability(({ [name]: isTrue }) => {
    if (isTrue && !wasTrue) listener();
    wasTrue = isTrue;
  });
  return () => unsubscribe?.();
}

/**
 * Calls the listener each time a connection to the agent runtime is established, including the first time. Also calls
 * it when the backend is ready, which is before the first connection. Requests that only require the user to be signed
 * in work from then on.
 */
export function onRuntimeConnected(listener: () => void): () => void {
  const unsubscribers = [
    getAgentRuntimeApi()?.onReady(listener),
    onRuntimeStatusTrue('runtimeConnected', listener),
  ];
  return () => {
    for (const unsubscribe of unsubscribers) unsubscribe?.();
  };
}

/**
 * Calls the listener each time this computer can receive host actions again. This is shortly after the agent runtime
 * has connected.
 */
export const onHostActionsAvailable = (listener: () => void): (() => void) =>
  onRuntimeStatusTrue('hostActionsAvailable', listener);

/** Returns the API that registers, connects and disconnects project folders. */
export const getProjectFoldersApi = ():
  | Pick<
      Bridge,
      | 'registerProjectPath'
      | 'getProjectCheckoutRegistration'
      | 'linkProjectCheckout'
      | 'cloneSharedProjectCheckout'
      | 'disconnectProject'
    >
  | undefined => window.DesktopBridge;

/** Returns the API for choosing or creating the folder of a new project. */
export const getNewProjectFoldersApi = ():
  | Pick<Bridge['session'], 'pickFolder' | 'createProjectFolder' | 'validateProjectName'>
  | undefined => window.DesktopBridge?.session;

/** Returns the API that manages the tabs of the built-in browser. */
export const getBrowserWorkspacesApi = () => window.DesktopBridge?.browserWorkspace;

/** Returns the API for previews that run in the cloud sandboxes of chats. */
export const getCloudPreviewsApi = () => window.DesktopBridge?.cloudPreview;

/** Returns the API that moves chats between this computer and the cloud. */
export const getCloudHandoffsApi = () => window.DesktopBridge?.runtimeHandoff;

/** Returns the API that backs up the code of projects, either to Vostrel Git or to GitHub. */
export const getCodeBackupsApi = ():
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

/** Returns the API that updates the project folder after a merge. The API also reports whether the update succeeded. */
export const getMergesApi = ():
  | Pick<Bridge, 'followMerges' | 'onProjectFolderNotice'>
  | undefined => window.DesktopBridge;

/** Returns the API that checks for updates and installs them. */
export const getAppUpdatesApi = () => window.DesktopBridge?.updates;
