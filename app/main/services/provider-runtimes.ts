import { SETTING } from '../../../base/common/setting-names';
import type { DesktopSetup } from '../backend/desktop-setup';
import { setupProviderRuntimes } from '../provider-runtimes/setup-provider-runtimes';
import type { Service } from './service';

const DOWNLOADS_FALLBACK = 'https://downloads.vostrel.localhost/runtimes/';

/** The agents' programs that come with a package. */
export interface ProviderRuntimes {
  /** What the agent runtime is told of them; null when the application quits first. */
  setup: Promise<Record<string, string> | null>;
  cancel(): void;
}

/** On other systems than macOS, and in development, those that are found on the computer serve. */
export const providerRuntimes: Service<ProviderRuntimes, { desktopSetup: DesktopSetup }> = {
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
  // Only now has the user agreed to quit.
  close: (runtimes) => runtimes.cancel(),
};
