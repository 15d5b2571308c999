import { PROJECT_SOURCE_IPC } from '../../features/project-source/contract';
import type { ChannelRegistry, Unsubscribe } from '../../shell';
import type { SessionStorage } from './session-storage';

/** Who this computer is; asked to, it first makes itself known to the cloud service. */
export function setupDeviceIdentityIpc(
  channels: ChannelRegistry,
  storage: SessionStorage,
  registerDesktopDevice: () => Promise<void>,
): Unsubscribe {
  return channels.handle(PROJECT_SOURCE_IPC.deviceIdentity, async (_sender, register) => {
    if (register) await registerDesktopDevice();
    return {
      device_id: storage.getMachineId(),
      suggested_name: storage.getDeviceName(),
      platform: process.platform,
      // No agent runtime is linked yet.
      origin_runtime_id: null,
      runtime_generation: null,
    };
  });
}
