/*
 * Tests the download of a shared project from the click to the toast, with the desktop bridge and
 * the cloud API replaced by mocks. The lock and `checkoutSetups` are module state that outlives a
 * test, so each test awaits its setups to the end.
 */
import { toast } from 'sonner';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { cloudApi } from '../services/cloud/cloud-api';
import { linkExistingFolder } from './link-existing-folder';
import { isProjectCheckoutBusy } from './project-checkout-lock';
import { checkoutSetups, setupProjectCheckout } from './set-up-project-checkout';

const bridge = {
  cloneSharedProjectCheckout: vi.fn(),
  registerProjectPath: vi.fn(),
  linkProjectCheckout: vi.fn(),
};
/**
 * Both the repository name and `can_download_project` are needed; without either, the setup throws
 * before it calls the bridge.
 */
const project = {
  id: 'p',
  name: 'Shop',
  repository_full_name: 'me/shop',
  can_download_project: true,
};
/**
 * Used for the clone's answer and for the cloud binding, because the setup rejects a binding with
 * a different path.
 */
const checkout = { local_path: '/shop' };
const inputs = { projects: () => [], onProjectUpdated: vi.fn() };

beforeEach(() => {
  vi.stubGlobal('DesktopBridge', bridge);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(toast, 'error');
  vi.spyOn(cloudApi, 'getProject').mockResolvedValue(project as never);
  vi.spyOn(cloudApi, 'registerProjectCheckout').mockResolvedValue({
    _id: 'b',
    project_id: 'p',
    ...checkout,
  } as never);
  // Set again before each test, because clearing the mocks removes their calls but not an answer
  // that a test has put in place.
  bridge.cloneSharedProjectCheckout.mockResolvedValue({ success: true, checkout, repository: {} });
  bridge.registerProjectPath.mockResolvedValue({ success: true });
});
afterEach(() => void vi.clearAllMocks());

it('downloads a shared project only once if the user clicks twice, and shows the project with its new folder', async () => {
  // Not awaited yet: the lock and the progress entry are set before the first `await`, so the next
  // line can already see them.
  const first = setupProjectCheckout('p', inputs);
  expect(checkoutSetups.getSnapshot().has('p')).toBe(true);
  // The second call finds the lock taken and returns without a download.
  await Promise.all([first, setupProjectCheckout('p', inputs)]);
  expect(bridge.cloneSharedProjectCheckout).toHaveBeenCalledTimes(1);
  expect(inputs.onProjectUpdated).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({
      path: '/shop',
      checkout_binding_id: 'b',
      can_download_project: false,
    }),
  );
  // Shows that the `finally` block has released the lock and removed the id.
  expect([isProjectCheckoutBusy(), checkoutSetups.getSnapshot().size]).toEqual([false, 0]);
});

it.each([
  [{ success: false, error: 'Offline.', retryable: true }, 'Offline.', true],
  [{ success: false, error: 'No access.' }, 'No access.', false],
])(
  'offers to repeat a failed download only if the response %o says that it is retryable',
  async (answer, message, isRetryable) => {
    bridge.cloneSharedProjectCheckout.mockResolvedValue(answer);
    await setupProjectCheckout('p', inputs);
    // Without a toast, both values are undefined, and the comparison below fails with a readable
    // difference.
    const [shown, options] = vi.mocked(toast.error).mock.calls[0] ?? [];
    expect([shown, options?.action !== undefined]).toEqual([message, isRetryable]);
    expect(isProjectCheckoutBusy()).toBe(false);
  },
);

it('shows no error if the user closes the folder dialog without choosing a folder', async () => {
  bridge.cloneSharedProjectCheckout.mockResolvedValue({ success: false, canceled: true });
  bridge.linkProjectCheckout.mockResolvedValue({ success: false, canceled: true });
  // Awaited before linking starts, so that the lock is free again.
  await setupProjectCheckout('p', inputs);
  await linkExistingFolder(project as never, inputs);
  expect(toast.error).not.toHaveBeenCalled();
  expect(inputs.onProjectUpdated).not.toHaveBeenCalled();
});
