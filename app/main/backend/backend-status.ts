import type { BackendStatus, MissingLink } from '../../shared/channels/backend';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { Backend } from './backend';
import type { BackendLifecycle } from './backend-lifecycle';
import { mapBackendStatus } from './runtime-availability';

const KEY_STORE_AWAY = 'The key store of this computer is locked or does not answer.';

/** What is missing before there is a link to the agent runtime at all. */
function missingBefore(
  lifecycle: Pick<BackendLifecycle<Backend>, 'getFailure'>,
  { getSnapshot }: Pick<DesktopSessionSupervisor, 'getSnapshot'>,
): MissingLink {
  const { accessToken, retryAt, isKeyStoreAway } = getSnapshot();
  if (!accessToken) {
    const reason = isKeyStoreAway ? KEY_STORE_AWAY : null;
    return { name: 'cloud-service', hasFailed: Boolean(retryAt), reason };
  }
  const reason = lifecycle.getFailure();
  return { name: 'application', hasFailed: reason !== null, reason };
}

/** Whether agents can work here, for the window. */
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
    ...(!backend && { missingLink: missingBefore(lifecycle, session) }),
  });
  const reason = getCloudServiceFailure();
  if (reason === null || status.missingLink?.name !== 'cloud-service') return status;
  return { ...status, missingLink: { name: 'cloud-service', hasFailed: true, reason } };
}
