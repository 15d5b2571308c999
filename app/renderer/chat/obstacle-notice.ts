import type { ConversationRuntimeAccess } from '../conversation/runtime/chat-runtime-access';
import type { Obstacle, ObstacleAction } from '../conversation/sending/send-obstacles';
import type { ChatAlert } from './chat-alerts';

export interface ObstacleRemedies {
  place: ConversationRuntimeAccess;
  credits: { isRefreshing: boolean; refresh(): void };
  /** The button that moves the chat to this computer. */
  moveHere?: { disabled: boolean; onClick(): void } | null;
}

type Button = NonNullable<ChatAlert['action']>;

const createButton = (
  label: string,
  runningLabel: string | false,
  onClick: () => void,
): Button => ({
  label: runningLabel || label,
  disabled: runningLabel !== false,
  onClick,
});

function createWakeButton({
  runtimeHandoff,
  cloudLifecycleTransitioning,
  wakeAgent,
}: ObstacleRemedies['place']) {
  const { cloudRuntimeState, isWaking } = runtimeHandoff;
  const running = cloudRuntimeState === 'stopping' ? 'Pausing…' : 'Getting ready…';
  const label = cloudRuntimeState === 'degraded' ? 'Try again' : 'Resume';
  return createButton(label, (isWaking || cloudLifecycleTransitioning) && running, wakeAgent);
}

/**
 * For each action, creates a button such as "Resume" for a paused agent, or returns null if the button wouldn't help at
 * the moment.
 */
const BUTTONS: Record<ObstacleAction, (means: ObstacleRemedies) => Button | null> = {
  wake: ({ place }) => (place.runtimeActions.includes('wake') ? createWakeButton(place) : null),
  retry_workspace: ({ place }) =>
    place.runtimeActions.includes('retry_workspace')
      ? createButton(
          'Try again',
          place.isProvisioningWorkspace && 'Preparing…',
          place.retryWorkspaceProvisioning,
        )
      : null,
  refresh_host: ({ place }) =>
    place.runtimeActions.includes('refresh_host')
      ? createButton(
          'Check again',
          place.isRefreshingHostRuntime && 'Checking…',
          place.refreshHostRuntime,
        )
      : null,
  retry_runtime({ place: { runtimeAvailability } }) {
    const { canRetry, isRetrying, retryLabel = 'Try again', retry } = runtimeAvailability;
    return canRetry || isRetrying
      ? createButton(retryLabel, isRetrying && 'Trying again…', retry)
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

/**
 * Creates the notice above the composer about the most important problem with sending prompts. The notice can have a
 * button that solves the problem.
 */
export function createSendObstacleNotice(
  obstacles: readonly Obstacle[],
  remedies: ObstacleRemedies,
): Omit<ChatAlert, 'id'> | null {
  // Show the most important obstacle that has a notice. An obstacle has a notice only if it has a `tone`.
  const obstacle = obstacles.find(({ tone }) => tone !== undefined);
  if (!obstacle?.tone) return null;
  const { says: message, tone, isPassing = false, wayOn: remedy } = obstacle;
  const action = remedy && BUTTONS[remedy](remedies);
  const moveHere = remedy === 'refresh_host' ? remedies.moveHere : null;
  return {
    message,
    tone,
    dismissible: false,
    loading: isPassing,
    ...(action && { action }),
    ...(moveHere && { secondaryAction: { ...moveHere, label: 'Use this computer' } }),
  };
}
