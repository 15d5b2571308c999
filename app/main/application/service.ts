import { SETTING } from '../../../base/common/setting-names';
import type { Service } from '../start/service';
import type { Updates } from '../updates/service';
import { setupApplicationIpc } from './application-channels';
import { holdCloudServiceLease } from './cloud-service-lease';

export const applicationRequests: Service<void, { updates: Updates }> = {
  create: ({ shell, mainWindow, restart }, { updates }) =>
    setupApplicationIpc(shell, mainWindow.current, () => {
      // It is on its way out, and the new version opens by itself.
      if (!updates.updater.isInstalling()) restart();
    }),
};

/** Held until the process ends: what closes before may still need the cloud service. */
export const cloudServiceLease: Service<void> = {
  create({ env }) {
    const address = env[SETTING.cloudLeaseUrl];
    if (address) holdCloudServiceLease(address);
  },
};
