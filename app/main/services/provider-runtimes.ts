import { SETTING } from '../../../base/common/setting-names';
import type { AgentInstallationTracker } from '../backend/computer-setup';
import { setupProviderRuntimes } from '../provider-runtimes/setup-provider-runtimes';
import type { Service } from './service';

const DOWNLOADS_FALLBACK = 'https://downloads.vostrel.localhost/runtimes/';

/** The programs of the coding agents, such as Claude Code. The packaged macOS application installs them itself. */
export interface ProviderRuntimes {
  /**
   * Resolves when the programs of the coding agents are installed. The result contains environment variables for the
   * agent runtime. It is null if the application quits before the installation is complete.
   */
  setup: Promise<Record<string, string> | null>;
  cancel(): void;
}

/**
 * The programs of the coding agents. The packaged macOS application installs them itself; all other builds use those
 * found on the computer.
 */
export const providerRuntimes: Service<
  ProviderRuntimes,
  { desktopSetup: AgentInstallationTracker }
> = {
  create({ shell, env, userDataPath, isPackagedApp }, { desktopSetup }) {
    const quitting = new AbortController();
    const setup =
      isPackagedApp && process.platform === 'darwin'
        ? setupProviderRuntimes({
            resourcesPath: shell.application.resourcesFolder,
            userDataPath,
            downloadPrefix: env[SETTING.providerRuntimeDownloads] || DOWNLOADS_FALLBACK,
            signal: quitting.signal,
            env,
            onStatus: desktopSetup.reportProviders,
          })
        : Promise.resolve({});
    setup.then((environment) => {
      if (environment) desktopSetup.providerRuntimesInstalled();
    }, desktopSetup.providerSetupFailed);
    return { setup, cancel: () => quitting.abort() };
  },
  // Cancels the installation when the application quits.
  close: (runtimes) => runtimes.cancel(),
};
