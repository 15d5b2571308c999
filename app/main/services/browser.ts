import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isChatWorktree } from '../../../base/node/git';
import { setupBrowserAnnotationIpc } from '../../features/browser-workspace/main/annotations/annotation-channels';
import { BrowserAnnotationService } from '../../features/browser-workspace/main/annotations/annotation-service';
import { setupBrowserWorkspaceIpc } from '../../features/browser-workspace/main/browser-workspace-channels';
import { BrowserWorkspaceService } from '../../features/browser-workspace/main/browser-workspace-service';
import { createPreviewToolDefinitions } from '../../features/browser-workspace/main/previews/preview-tool-definitions';
import { createBrowserToolDefinitions } from '../../features/browser-workspace/main/tools/tool-definitions';
import type { Unsubscribe } from '../../shell';
import type { DesktopToolGroup } from '../backend/desktop-tools';
import { sendToRenderer } from '../window/send-to-renderer';
import { createLinkFaviconLoader } from './link-favicons';
import type { Service } from './service';

export const browserWorkspaces: Service<BrowserWorkspaceService> = {
  create({ shell, mainWindow, scriptFolder, userDataPath }) {
    const service = new BrowserWorkspaceService({
      userDataPath,
      isMadeForConversation: isChatWorktree,
      readPageTools: () => readFile(join(scriptFolder, 'page-tools.js'), 'utf8'),
      images: shell.images,
      sessions: shell.sessions,
      dialogs: shell.dialogs,
      mainWindow: () => mainWindow.current() ?? undefined,
      send: (channel, ...args) => sendToRenderer(mainWindow.current(), channel, ...args),
    });
    mainWindow.setGuestPageManager(service);
    return service;
  },
  close: (service) => service.dispose(),
};

/** Returns the tools that let agents use the built-in browser. */
export const createBrowserTools = ({ tools }: BrowserWorkspaceService): DesktopToolGroup => ({
  definitions: createBrowserToolDefinitions,
  execute: (request, { projectPath, signal }) => tools.execute(request, projectPath, signal),
});

/** Returns the tools that let agents run the project's app, and ask the user for values that the app needs. */
export const createPreviewTools = (service: BrowserWorkspaceService): DesktopToolGroup => ({
  ...createBrowserTools(service),
  definitions: createPreviewToolDefinitions,
});

export const browserWorkspaceRequests: Service<
  Unsubscribe,
  { browserWorkspaces: BrowserWorkspaceService }
> = {
  create({ shell: { channels, images, sessions } }, { browserWorkspaces }) {
    const resolveLinkFavicon = createLinkFaviconLoader({
      images,
      fetch: (url, options) => sessions.window.fetch(url, options),
    });
    return setupBrowserWorkspaceIpc(channels, browserWorkspaces, resolveLinkFavicon);
  },
  close: (cleanUp) => cleanUp(),
};

/** Lets users annotate pages in the built-in browser. */
export const browserAnnotations: Service<
  Unsubscribe,
  { browserWorkspaces: BrowserWorkspaceService }
> = {
  create({ shell: { channels } }, { browserWorkspaces }) {
    const annotations = new BrowserAnnotationService(browserWorkspaces);
    const unfollow = browserWorkspaces.addGuestLifecycleListener(annotations.followGuest);
    const cleanUp = setupBrowserAnnotationIpc(channels, annotations);
    return () => {
      cleanUp();
      unfollow();
    };
  },
  close: (cleanUp) => cleanUp(),
};
