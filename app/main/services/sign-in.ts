/*
 * Connects the sign-in channels to the session supervisor: the handlers get their access token
 * from it and give it the OAuth ticket that completes a sign-in. Closing the service calls the
 * function that the setup returned.
 */
import { SETTING } from '../../../base/common/setting-names';
import type { Unsubscribe } from '../../shell';
import { accessTokenForRequest } from '../session/access-token-for-request';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import { setupAuthIpc } from '../sign-in/setup-auth-ipc';
import type { Service } from './service';

export const signIn: Service<Unsubscribe, { sessionSupervisor: DesktopSessionSupervisor }> = {
  create: ({ shell, apiBaseUrl, env, mainWindow, openingLinks }, { sessionSupervisor }) =>
    setupAuthIpc({
      shell,
      apiBaseUrl,
      keyFile: env[SETTING.cloudKeyFile],
      getMainWindow: mainWindow.current,
      focusMainWindow: mainWindow.focus,
      // Throws if the session temporarily can't be renewed, so that null keeps its one meaning: no
      // user is signed in.
      getAccessToken: () => accessTokenForRequest(sessionSupervisor),
      openingLinks,
      onOAuthTicket: (payload) => sessionSupervisor.completeOAuthTicket(payload),
    }),
  close: (cleanUp) => cleanUp(),
};
