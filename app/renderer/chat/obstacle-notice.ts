import type { ConversationRuntimeAccess } from '../conversation/runtime/chat-runtime-access';
import type { Obstacle, WayOn } from '../conversation/sending/send-obstacles';
import type { ChatAlert } from './chat-alerts';

export interface Means {
  place: ConversationRuntimeAccess;
  credits: { isRefreshing: boolean; refresh(): void };
  /** Takes the chat to this computer. */
  moveHere?: { disabled: boolean; onClick(): void } | null;
}

type Button = NonNullable<ChatAlert['action']>;

const whileIdle = (label: string, runningLabel: string | false, onClick: () => void): Button => ({
  label: runningLabel || label,
  disabled: runningLabel !== false,
  onClick,
});

function wakeButton({ runtimeHandoff, cloudLifecycleTransitioning, wakeAgent }: Means['place']) {
  const { cloudRuntimeState, isWaking } = runtimeHandoff;
  const running = cloudRuntimeState === 'stopping' ? 'Pausing…' : 'Getting ready…';
  const label = cloudRuntimeState === 'degraded' ? 'Try again' : 'Resume';
  return whileIdle(label, (isWaking || cloudLifecycleTransitioning) && running, wakeAgent);
}

/** Null where the button can't help now. */
const BUTTONS: Record<WayOn, (means: Means) => Button | null> = {
  wake: ({ place }) => (place.runtimeActions.includes('wake') ? wakeButton(place) : null),
  retry_workspace: ({ place }) =>
    place.runtimeActions.includes('retry_workspace')
      ? whileIdle(
          'Try again',
          place.isProvisioningWorkspace && 'Preparing…',
          place.retryWorkspaceProvisioning,
        )
      : null,
  refresh_host: ({ place }) =>
    place.runtimeActions.includes('refresh_host')
      ? whileIdle(
          'Check again',
          place.isRefreshingHostRuntime && 'Checking…',
          place.refreshHostRuntime,
        )
      : null,
  retry_runtime({ place: { runtimeAvailability } }) {
    const { canRetry, isRetrying, retryLabel = 'Try again', retry } = runtimeAvailability;
    return canRetry || isRetrying
      ? whileIdle(retryLabel, isRetrying && 'Trying again…', retry)
      : null;
  },
  refresh_usage: ({ credits }) => ({
    label: 'Refresh usage',
    disabled: credits.isRefreshing,
    onClick: credits.refresh,
  }),
  refresh_balance: ({ credits }) => ({
    label: 'Refresh balance',
    disabled: credits.isRefreshing,
    onClick: credits.refresh,
  }),
};

/** The first obstacle that is said above the composer, with what can be done about it. */
export function obstacleNotice(
  obstacles: readonly Obstacle[],
  means: Means,
): Omit<ChatAlert, 'id'> | null {
  const told = obstacles.find(({ tone }) => tone !== undefined);
  if (!told?.tone) return null;
  const { says, tone, isPassing = false, wayOn } = told;
  const action = wayOn && BUTTONS[wayOn](means);
  return {
    message: says,
    tone,
    dismissible: false,
    loading: isPassing,
    ...(action && { action }),
    ...(wayOn === 'refresh_host' &&
      means.moveHere && { secondaryAction: { ...means.moveHere, label: 'Use this computer' } }),
  };
}
