/*
 * Assembles one object from the channel tables and the builders of the single features, which all
 * share the same endpoint. Plain channel functions forward their arguments, while a few members
 * add defaults or keep state of their own. The order of the spreads matters, since a later member
 * replaces an earlier one of the same name. Building the object already has an effect: the
 * subscriber for closing windows starts to listen immediately, even before a callback is added.
 */
import { buildBrowserWorkspaceApi } from '../features/browser-workspace/bridge/build-browser-workspace-api';
import { buildProjectSourceApi } from '../features/project-source/bridge/build-project-source-api';
import { buildRuntimeHandoffApis } from '../features/runtime-handoff/bridge/build-runtime-handoff-apis';
import type { AuthLoginError } from '../shared/auth-error';
import { applicationChannels } from '../shared/channels/application';
import { authChannels } from '../shared/channels/auth';
import { credentialChannels } from '../shared/channels/credentials';
import { diagnosticsChannels } from '../shared/channels/diagnostics';
import { googleDriveChannels } from '../shared/channels/google-drive';
import { keptTextChannels } from '../shared/channels/kept-texts';
import { sessionChannels } from '../shared/channels/session';
import { closeTabShortcut, openSettingsShortcut } from '../shared/channels/shortcuts';
import { updateChannels } from '../shared/channels/updates';
import { windowChannels } from '../shared/channels/window';
import { wireframePreviewChannels } from '../shared/channels/wireframe-preview';
import type { ProjectStarter } from '../shared/project-starter';
import { createBeforeWindowCloseSubscriber } from './before-close';
import { buildBackendApi } from './build-backend-api';
import { buildFilesApi } from './build-files-api';
import { buildChannelApi } from './channel-api';
import type { BridgeEndpoint } from './endpoint';
import { subscribeToLoginErrors } from './login-error';

/** Builds `window.DesktopBridge`: all functions through which the window's page can use this computer. */
export function buildDesktopBridge(endpoint: BridgeEndpoint, platform: string) {
  // Exposes only these two functions of the table here. The files API adds `openExternal` from the
  // same table.
  const { restart, setThemeSource } = buildChannelApi(endpoint, applicationChannels);
  const session = buildChannelApi(endpoint, sessionChannels);
  const credentials = buildChannelApi(endpoint, credentialChannels);
  return {
    restartApp: restart,
    ...buildChannelApi(endpoint, {
      onOpenSettingsShortcut: openSettingsShortcut,
      onCloseTabShortcut: closeTabShortcut,
    }),
    /**
     * The operating system: "darwin", "linux" or "win32". This is a value instead of a request, so that the first
     * render can already use it.
     */
    platform,
    diagnostics: buildChannelApi(endpoint, diagnosticsChannels),
    window: buildChannelApi(endpoint, windowChannels),
    setThemeSource,
    ...buildBackendApi(endpoint),
    browserWorkspace: buildBrowserWorkspaceApi(endpoint),
    ...buildRuntimeHandoffApis(endpoint),
    wireframePreview: buildChannelApi(endpoint, wireframePreviewChannels),
    ...buildFilesApi(endpoint),
    ...buildProjectSourceApi(endpoint),
    session: {
      ...session,
      // A channel function sends just the arguments that it gets, so the default is filled in
      // here: `createProjectFolder('shop')` sends 'shop' and 'scratch'. Has to stay below the
      // spread, which contains a function of the same name.
      createProjectFolder: (projectName: string, starter: ProjectStarter = 'scratch') =>
        session.createProjectFolder(projectName, starter),
    },
    auth: {
      ...buildChannelApi(endpoint, authChannels),
      // Needs more than a plain event channel, because an error can occur before the page
      // subscribes, and can arrive twice.
      onLoginError: (listener: (error: AuthLoginError) => void) =>
        subscribeToLoginErrors(endpoint, listener),
    },
    credentials: {
      ...credentials,
      // Sends `false` if the argument is omitted, instead of no argument at all.
      detectMachine: (force = false) => credentials.detectMachine(force),
    },
    googleDrive: buildChannelApi(endpoint, googleDriveChannels),
    keptTexts: buildChannelApi(endpoint, keptTextChannels),
    onBeforeClose: createBeforeWindowCloseSubscriber(endpoint),
    updates: buildChannelApi(endpoint, updateChannels),
  };
}

/**
 * Derived from the builder, so that the type follows each change to the returned object.
 */
export type DesktopBridge = ReturnType<typeof buildDesktopBridge>;
