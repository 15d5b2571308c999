import { SETTING } from '../../../base/common/setting-names';
import { setupApplicationIpc } from '../application/application-channels';
import {
  type CloudServiceFailureMonitor,
  createCloudServiceFailureMonitor,
} from '../application/cloud-service-failure';
import { keepCloudServiceRunning } from '../application/keep-cloud-service-in-use';
import type { Service } from './service';
import type { Updates } from './updates';

export const applicationRequests: Service<void, { updates: Updates }> = {
  create: ({ shell, mainWindow, restart }, { updates }) =>
    setupApplicationIpc(shell, mainWindow.current, () => {
      // Doesn't restart the application during an update, because the new version starts by itself.
      if (!updates.updater.isInstalling()) restart();
    }),
};

/**
 * Keeps the local cloud service running until this process ends, because other services may need it while they
 * close.
 */
export const cloudServiceLease: Service<void> = {
  create({ env, openingLinks }) {
    const address = env[SETTING.cloudLeaseUrl];
    if (address) keepCloudServiceRunning(address, openingLinks.openInvitation);
  },
};

export const cloudServiceFailure: Service<CloudServiceFailureMonitor> = {
  create: createCloudServiceFailureMonitor,
  close: (failure) => failure.stop(),
};
