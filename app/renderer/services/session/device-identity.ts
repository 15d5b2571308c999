import type { DeviceIdentity } from '../../../features/project-source/contract/checkouts';

let deviceId: string | null = null;
let originRuntimeId: string | null = null;

/** Returns the device ID that the main process reported last, or null before that. */
export const currentDeviceId = () => deviceId;
export const currentOriginRuntimeId = () => originRuntimeId;

/**
 * Loads this computer's identity from the main process. With `register`, the main process first registers the computer
 * with the cloud service.
 */
export async function loadDeviceIdentity(register: boolean): Promise<DeviceIdentity | null> {
  const identity = (await window.DesktopBridge?.getDeviceIdentity?.(register)) ?? null;
  deviceId = identity?.device_id ?? null;
  originRuntimeId = identity?.origin_runtime_id ?? null;
  return identity;
}
