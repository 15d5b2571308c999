/*
 * Answers an IPC request with the stored machine ID and device name, joined with the identity of
 * the current runtime session.
 */
import { PROJECT_SOURCE_IPC } from '../../features/project-source/contract';
import type { ChannelRegistry, Unsubscribe } from '../../shell';
import type { RuntimeSessionIdentity } from '../backend/runtime-availability';
import type { SessionStorage } from './session-storage';

/** Who this computer is; asked to, it first makes itself known to the cloud service. */
export function setupDeviceIdentityIpc(
  channels: ChannelRegistry,
  storage: SessionStorage,
  registerDesktopDevice: () => Promise<void>,
  getRuntime: () => RuntimeSessionIdentity | null,
): Unsubscribe {
  return channels.handle(PROJECT_SOURCE_IPC.deviceIdentity, async (_sender, register) => {
    if (register) await registerDesktopDevice();
    // The runtime is read after the registration has finished, since it may change during the
    // wait. Without one, both runtime fields are null. A failed registration rejects the request
    // before this point.
    const runtime = getRuntime();
    return {
      device_id: storage.getMachineId(),
      suggested_name: storage.getDeviceName(),
      platform: process.platform,
      origin_runtime_id: runtime?.runtimeId ?? null,
      runtime_generation: runtime?.generation ?? null,
    };
  });
}
