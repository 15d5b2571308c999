import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createAccountToolCatalogRefreshController } from './account-tool-catalog-refresh';

const calls: string[] = [];
let failures: number;
let isInitialized: boolean;
const link = {
  isReady: () => true,
  async refreshAuthenticationCredentials() {
    calls.push('credentials');
    if (failures-- > 0) throw new Error('not yet');
  },
  async refreshToolCatalog(reason: string) {
    calls.push(reason);
  },
};
let controller: ReturnType<typeof createAccountToolCatalogRefreshController>;

beforeEach(() => {
  vi.useFakeTimers();
  calls.length = 0;
  failures = 0;
  isInitialized = true;
  controller = createAccountToolCatalogRefreshController({
    getBackend: () => link,
    isBackendInitialized: () => isInitialized,
  });
});
afterEach(() => vi.useRealTimers());

it("when the access token changes, the agent's list of tools is reloaded only if the account has changed", async () => {
  await controller.afterAccessTokenChange({ accountChanged: false, reason: 'a' });
  await controller.afterAccessTokenChange({ accountChanged: true, reason: 'b' });
  expect(calls).toEqual(['credentials', 'credentials', 'b']);
  await controller.afterBackendInitialized('c');
  expect(calls).toHaveLength(3);
});

it('a new access token is sent to the agent runtime once the runtime is connected, and sent again if sending fails', async () => {
  isInitialized = false;
  await controller.afterAccessTokenChange({ accountChanged: true, reason: 'a' });
  expect(calls).toEqual([]);
  isInitialized = true;
  failures = 3;
  await controller.afterBackendInitialized('b');
  await vi.advanceTimersByTimeAsync(1000 + 2000 + 4000);
  expect(calls).toEqual(['credentials', 'credentials', 'credentials', 'credentials', 'b']);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(calls).toHaveLength(5);
});
