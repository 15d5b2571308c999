import { createFence } from '../../../../../base/common/fence';
import type { ShellWindow } from '../../../../shell';
import type { CheckoutDevice } from './checkout-registration';
import type { CheckoutServices } from './checkout-services';

/** Who began a longer step, and on which computer; it ends as soon as one of them is another. */
export interface DesktopScope {
  device: CheckoutDevice;
  /** The generation of access to projects. */
  generation: number;
  window: ShellWindow | null;
  isCurrent: () => boolean;
}

export type ScopeServices = Pick<
  CheckoutServices,
  'getBackend' | 'getCheckoutLinkAuth' | 'getMainWindow' | 'roots'
>;

/** Null while nobody is signed in or the agent runtime has no session. */
export function captureDesktopScope({
  getBackend,
  getCheckoutLinkAuth,
  getMainWindow,
  roots,
}: ScopeServices): DesktopScope | 'other-account' | null {
  const session = () => getBackend()?.getSessionStorage() ?? null;
  const runtime = () => getBackend()?.getRuntimeSessionIdentity() ?? null;
  const storage = session();
  const identity = runtime();
  const auth = getCheckoutLinkAuth();
  if (!storage || !identity || !auth) return null;
  if (storage.getUserId() !== auth.accountId) return 'other-account';
  return {
    device: { deviceId: storage.getMachineId(), originRuntimeId: identity.runtimeId },
    generation: roots.registry.generation(),
    window: getMainWindow(),
    isCurrent: createFence(
      roots.registry.generation,
      getBackend,
      session,
      () => session()?.getUserId(),
      () => session()?.getMachineId(),
      () => session()?.getSessionId(),
      () => getCheckoutLinkAuth()?.accountId,
      () => runtime()?.runtimeId,
      () => runtime()?.generation,
    ),
  };
}

/** The step's result, or its failure, unless something that it rests on changed meanwhile. */
export async function checked<Result>(step: Promise<Result>, check: () => void): Promise<Result> {
  try {
    return await step;
  } finally {
    check();
  }
}
