import type { Conversation } from '../../services/cloud/conversations/conversation';
import { currentDeviceId } from '../../services/session/device-identity';

export interface RuntimeLocation {
  conversation: Conversation | null;
  isCollaborator: boolean;
  locationPending: boolean;
  isCloudActive: boolean;
  /** Whether the conversation runs on another computer. */
  isRemoteProject: boolean;
}

export const CHECKING_LOCATION = 'Checking location…';

const HERE = 'Running on this device';

/** The host's connection states that are appended to the label, as in “Running on host’s device · offline”. */
const MENTIONED_STATES: readonly unknown[] = ['reconnecting', 'offline', 'unknown'];

function describeOtherComputer(name: unknown): string {
  const trimmed = typeof name === 'string' ? name.trim() : '';
  return trimmed ? `Running on ${trimmed}` : 'Running on another device';
}

/** Returns the label that tells where a conversation runs, or that this is still being checked. */
export function getRuntimeLocationLabel(
  location: RuntimeLocation,
  isLocationCheckSlow: boolean,
): string {
  const { conversation, isCollaborator } = location;
  if (location.isCloudActive) return 'Running on cloud';
  if (location.locationPending && conversation) {
    return isLocationCheckSlow ? 'Location unavailable' : CHECKING_LOCATION;
  }
  const host = conversation?.host_runtime;
  if (isCollaborator) {
    const status = host?.status ?? 'unknown';
    const label = 'Running on host’s device';
    return MENTIONED_STATES.includes(status) ? `${label} · ${status}` : label;
  }
  const isHere = !location.isRemoteProject || host?.device_id === currentDeviceId();
  return isHere ? HERE : describeOtherComputer(host?.device_name);
}
