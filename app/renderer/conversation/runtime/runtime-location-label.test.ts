/*
 * Checks the label for a conversation's location against a table in which each row names only the
 * facts that differ from a local chat of the user's own.
 */
import { expect, it } from 'vitest';
import type { Conversation, HostRuntime } from '../../services/cloud/conversations/conversation';
import { getRuntimeLocationLabel, type RuntimeLocation } from './runtime-location-label';

/**
 * A conversation in which only the host matters. Null stands for a host that isn't known.
 */
const at = (host_runtime: HostRuntime | null): Conversation => ({
  id: 'c',
  title: null,
  project_id: null,
  status: 'active',
  host_runtime,
});

// The second row sets two facts at once to show that an active cloud runtime wins over a pending
// check. The optional third value tells that the check is slow, which turns "Checking location…"
// into "Location unavailable". The spaces around "Desk" must not reach the label.
it.each<[string, Partial<RuntimeLocation>, hasCheckedLong?: boolean]>([
  ['Running on this device', { conversation: null }],
  ['Running on cloud', { isCloudActive: true, locationPending: true }],
  ['Checking location…', { locationPending: true }],
  ['Location unavailable', { locationPending: true }, true],
  ['Running on host’s device', { isCollaborator: true, conversation: at({ status: 'connected' }) }],
  [
    'Running on host’s device · offline',
    { isCollaborator: true, conversation: at({ status: 'offline' }) },
  ],
  ['Running on host’s device · unknown', { isCollaborator: true }],
  [
    'Running on Desk',
    { isRemoteProject: true, conversation: at({ device_id: 'other', device_name: ' Desk ' }) },
  ],
  [
    'Running on another device',
    { isRemoteProject: true, conversation: at({ device_id: 'other' }) },
  ],
])('getRuntimeLocationLabel returns "%s"', (label, location, hasCheckedLong = false) => {
  const facts = {
    conversation: at(null),
    isCollaborator: false,
    locationPending: false,
    isCloudActive: false,
    isRemoteProject: false,
    ...location,
  };
  expect(getRuntimeLocationLabel(facts, hasCheckedLong)).toBe(label);
});
