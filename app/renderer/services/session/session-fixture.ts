import { vi } from 'vitest';
import { createFakeDesktopBridge } from '../../../bridge/fake-bridge';
import type { DesktopSessionSnapshot } from '../../../shared/channels/auth';

/** Creates a session as reported by the main process. Tests pass only the fields that matter to them. */
export function createSessionSnapshot(
  changes: Partial<DesktopSessionSnapshot> = {},
): DesktopSessionSnapshot {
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

/** Makes the page run as in the application, with a fake connection to the main process. */
export function stubMainProcessBridge() {
  const fake = createFakeDesktopBridge();
  vi.stubGlobal('DesktopBridge', fake.bridge);
  return fake;
}
