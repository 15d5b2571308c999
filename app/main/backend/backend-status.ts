import type { BackendStatus, MissingRequirement } from '../../shared/channels/backend';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { Backend } from './backend';
import type { BackendLifecycle } from './backend-lifecycle';
import { mapBackendStatus } from './runtime-availability';

const KEY_STORE_UNAVAILABLE = 'This computer’s keychain is locked or does not respond.';

/**
 * Returns why there is no connection to the agent runtime: the user isn't signed in, or the connection isn't
 * established yet.
 */
function findRequirementBeforeConnection(
  lifecycle: Pick<BackendLifecycle<Backend>, 'getFailure'>,
  { getSnapshot }: Pick<DesktopSessionSupervisor, 'getSnapshot'>,
): MissingRequirement {
  const { accessToken, retryAt, isKeyStoreAway } = getSnapshot();
  if (!accessToken) {
    const reason = isKeyStoreAway ? KEY_STORE_UNAVAILABLE : null;
    return { name: 'cloud-service', hasFailed: Boolean(retryAt), reason };
  }
  const reason = lifecycle.getFailure();
  return { name: 'application', hasFailed: reason !== null, reason };
}

/**
 * Returns whether the backend is ready, and otherwise the first requirement that isn't met. If that is the connection
 * to the cloud service, the result also says why it last failed.
 */
export function readBackendStatus(
  lifecycle: Pick<BackendLifecycle<Backend>, 'current' | 'getFailure'>,
  session: Pick<DesktopSessionSupervisor, 'getSnapshot'>,
  getCloudServiceFailure: () => string | null,
): BackendStatus {
  const backend = lifecycle.current();
  const status = mapBackendStatus({
    ready: backend?.isReady(),
    mode: backend?.getConfig().mode,
    runtime: backend?.getRuntimeAvailability(),
    ...(!backend && { missingLink: findRequirementBeforeConnection(lifecycle, session) }),
  });
  const reason = getCloudServiceFailure();
  if (reason === null || status.missingLink?.name !== 'cloud-service') return status;
  return { ...status, missingLink: { name: 'cloud-service', hasFailed: true, reason } };
}
