import { createFence } from '../../../../../base/common/fence';
import type { ShellWindow } from '../../../../shell';
import type { CheckoutDevice } from './checkout-registration';
import type { CheckoutServices } from './checkout-services';

/**
 * The state at the beginning of a longer operation. `isCurrent` returns false once the account, its session, the agent
 * runtime or the access to projects has changed, so that the operation can be canceled.
 */
export interface DesktopSession {
  device: CheckoutDevice;
  /** The generation of the project registry, which increases whenever access to projects changes. */
  generation: number;
  window: ShellWindow | null;
  isCurrent: () => boolean;
}

export type DesktopSessionServices = Pick<
  CheckoutServices,
  'getBackend' | 'getCheckoutLinkAuth' | 'getMainWindow' | 'roots'
>;

/**
 * Returns the current session of the signed-in account, for a longer operation that has to notice if the session
 * changes. Returns null while nobody is signed in or the agent runtime has no session, and "other-account" if the
 * runtime's session belongs to another account.
 */
export function getDesktopSession({
  getBackend,
  getCheckoutLinkAuth,
  getMainWindow,
  roots,
}: DesktopSessionServices): DesktopSession | 'other-account' | null {
  const getSession = () => getBackend()?.getSessionStorage() ?? null;
  const getRuntimeIdentity = () => getBackend()?.getRuntimeSessionIdentity() ?? null;
  const storage = getSession();
  const identity = getRuntimeIdentity();
  const auth = getCheckoutLinkAuth();
  if (!storage || !identity || !auth) return null;
  if (storage.getUserId() !== auth.accountId) return 'other-account';
  return {
    device: { deviceId: storage.getMachineId(), originRuntimeId: identity.runtimeId },
    generation: roots.registry.generation(),
    window: getMainWindow(),
    // Returns true as long as all of these values stay as they are now.
    isCurrent: createFence(
      roots.registry.generation,
      getBackend,
      getSession,
      () => getSession()?.getUserId(),
      () => getSession()?.getMachineId(),
      () => getSession()?.getSessionId(),
      () => getCheckoutLinkAuth()?.accountId,
      () => getRuntimeIdentity()?.runtimeId,
      () => getRuntimeIdentity()?.generation,
    ),
  };
}

/**
 * Waits for an operation, and then calls `check`, which throws if the result is outdated, for example because another
 * account has signed in.
 */
export async function checked<Result>(step: Promise<Result>, check: () => void): Promise<Result> {
  try {
    return await step;
  } finally {
    check();
  }
}
