import type { DeviceIdentity } from '../../../features/project-source/contract/checkouts';

let deviceId: string | null = null;
let originRuntimeId: string | null = null;

/** What the main process said last; null until it has. */
export const currentDeviceId = () => deviceId;
export const currentOriginRuntimeId = () => originRuntimeId;

/** Asks the main process who this computer is; with `register` it first tells the cloud service. */
export async function loadDeviceIdentity(register: boolean): Promise<DeviceIdentity | null> {
  const identity = (await window.DesktopBridge?.getDeviceIdentity?.(register)) ?? null;
  deviceId = identity?.device_id ?? null;
  originRuntimeId = identity?.origin_runtime_id ?? null;
  return identity;
}
