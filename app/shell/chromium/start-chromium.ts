import { join } from 'node:path';
import { findBrowser } from '../../../base/node/find-browser';
import { writeToLogAndTerminal } from '../../../base/node/start-script-messages';
import { hasDisplay } from '../system/has-display';
import { createOsIntegration } from '../system/index';
import type { WindowOptions } from '../window';
import { type ApplicationFacts, ChromiumApplication } from './application';
import { saveAndRestoreTheme } from './remembered-theme';
import { WindowBrowser } from './window-browser';

export interface ChromiumShellOptions extends ApplicationFacts {
  /** The folder of the main script. */
  scriptFolder: string;
  /** Returns an HTML page that says why the application could not start. */
  failurePage?: (reason: string) => Promise<string>;
  /** Whether to run without visible windows. This is the default if there is no display. */
  isHeadless?: boolean;
  /** The port through which tests control the window, or 0 for any free port. Only set by tests. */
  debuggingPort?: number;
}

/**
 * Creates everything that is needed to start the browser. Keep the imports of this file to a minimum, because each of
 * them delays that start.
 */
export function startChromium(options: ChromiumShellOptions) {
  const executable = findBrowser();
  const { acquireLock, markAsEnding, registerLinkScheme, isLinkSchemeHandler, ...system } =
    createOsIntegration(
      (launch) => application.emit('second-launch', launch),
      async (url) => {
        const { openInApplicationBrowser } = await import('./open-in-application-browser');
        await openInApplicationBrowser(
          await executable,
          join(application.userDataFolder, 'browser'),
          url,
        );
      },
    );
  const { theme } = system;
  const restoreTheme = saveAndRestoreTheme(theme, () => join(application.userDataFolder, 'theme'));
  const isHeadless = options.isHeadless ?? !hasDisplay();
  const browser = new WindowBrowser({
    executable: () => executable,
    profileFolder: () => join(application.userDataFolder, 'window'),
    applicationName: () => application.name,
    isHeadless,
    theme: async () => {
      await restoreTheme();
      return theme.prefersDark() ? 'dark' : theme.source;
    },
    resourcesFolder: options.resourcesFolder,
    debuggingPort: options.debuggingPort,
  });
  const application = new ChromiumApplication(options, {
    acquireLock,
    markAsEnding,
    registerLinkScheme,
    isLinkSchemeHandler,
    prepare: async () => {
      await executable;
      if (!hasDisplay())
        writeToLogAndTerminal('No display was found. Vostrel runs without a visible window.');
    },
    async showFailure(reason) {
      if (isHeadless || !options.failurePage) return;
      const { showPageInSeparateBrowser } = await import('./notice-window');
      await showPageInSeparateBrowser(await executable, await options.failurePage(reason));
    },
  });
  application.closeBrowsers = () => browser.close();
  return {
    application,
    openFirstWindow: (window: WindowOptions) => browser.openFirst(window),
    browser,
    executable,
    system,
    scriptFolder: options.scriptFolder,
  };
}

export type StartedChromium = ReturnType<typeof startChromium>;
