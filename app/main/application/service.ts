import { SETTING } from '../../../base/common/setting-names';
import type { Service } from '../start/service';
import { setupApplicationIpc } from './application-channels';
import { holdCloudServiceLease } from './cloud-service-lease';

export const applicationRequests: Service<void> = {
  create: ({ shell, mainWindow, restart }) =>
    setupApplicationIpc(shell, mainWindow.current, restart),
};

/** Held until the process ends: what closes before may still need the cloud service. */
export const cloudServiceLease: Service<void> = {
  create({ env }) {
    const address = env[SETTING.cloudLeaseUrl];
    if (address) holdCloudServiceLease(address);
  },
};
