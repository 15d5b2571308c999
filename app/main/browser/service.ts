/*
 * Sets up the browser workspaces and, as a separate service, the requests that reach them over
 * IPC. The second service receives the first as a dependency, and each has its own way of closing.
 */
import { setupBrowserWorkspaceIpc } from '../../features/browser-workspace/main/browser-workspace-channels';
import { BrowserWorkspaceService } from '../../features/browser-workspace/main/browser-workspace-service';
import { isMadeForConversation } from '../../features/project-source/main/workspace/worktrees/worktree-names';
import type { Unsubscribe } from '../../shell';
import type { Service } from '../start/service';
import { sendToRenderer } from '../window/send-to-renderer';
import { createLinkFavicons } from './link-favicons';

export const browserWorkspaces: Service<BrowserWorkspaceService> = {
  create({ shell, mainWindow, userDataPath }) {
    const service = new BrowserWorkspaceService({
      userDataPath,
      isMadeForConversation,
      images: shell.images,
      sessions: shell.sessions,
      // Looks up the main window for each message, so that messages go to the window that is
      // current at that time.
      send: (channel, ...args) => sendToRenderer(mainWindow.current(), channel, ...args),
    });
    mainWindow.keepGuests(service);
    return service;
  },
  close: (service) => service.dispose(),
};

export const browserWorkspaceRequests: Service<
  Unsubscribe,
  { browserWorkspaces: BrowserWorkspaceService }
> = {
  create({ shell: { channels, images, sessions } }, { browserWorkspaces }) {
    const resolveLinkFavicon = createLinkFavicons({
      images,
      // Calls `fetch` as a method of the window's session, so it keeps its `this`.
      fetch: (url, options) => sessions.window.fetch(url, options),
    });
    return setupBrowserWorkspaceIpc(channels, browserWorkspaces, resolveLinkFavicon);
  },
  // The service is itself the function that setting up the channels returned, so closing means
  // calling it.
  close: (cleanUp) => cleanUp(),
};
