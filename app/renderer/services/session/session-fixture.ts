import { vi } from 'vitest';
import { createFakeBridge } from '../../../bridge/fake-bridge';
import type { DesktopSessionSnapshot } from '../../../shared/channels/auth';

/** What the main process tells of a session; tests name only what matters to them. */
export function snapshotOf(changes: Partial<DesktopSessionSnapshot> = {}): DesktopSessionSnapshot {
  return {
    status: 'authenticated',
    refreshStatus: 'ok',
    user: { id: 'ada', display_name: 'Ada' },
    accessToken: 'token-1',
    expiresAt: Date.now() + 3_600_000,
    generation: 1,
    reauthenticationReason: null,
    retryAt: null,
    isKeyStoreAway: false,
    ...changes,
  };
}

export const SIGNED_OUT: Partial<DesktopSessionSnapshot> = {
  status: 'unauthenticated',
  refreshStatus: 'no_session',
  user: null,
  accessToken: null,
  expiresAt: null,
};

/** Puts the page into the application; the test plays the main process. */
export function stubBridge(platform?: string) {
  const fake = createFakeBridge(platform);
  vi.stubGlobal('DesktopBridge', fake.bridge);
  return fake;
}
