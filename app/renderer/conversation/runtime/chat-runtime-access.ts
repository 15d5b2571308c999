import type { RuntimeHandoffView } from '../../handoff/runtime-handoff-view';
import { platformCapabilities } from '../../services/session/platform-capabilities';
import type { ChatController } from '../chat-controller';
import type { LocalRuntimeReadiness } from './local-runtime-readiness';
import type { AgentRuntimeStatus } from './runtime-placement';

/** Where a conversation runs and whether that place is available, with functions to make it available. */
export interface ConversationRuntimeAccess extends AgentRuntimeStatus {
  runtimeAvailability: LocalRuntimeReadiness;
  runtimeHandoff: RuntimeHandoffView;
  isProvisioningWorkspace: boolean;
  isRefreshingHostRuntime: boolean;
  refreshHostRuntime(): void;
  retryWorkspaceProvisioning(): void;
  wakeAgent(): void;
}

export interface ChatRuntimeFacts
  extends Pick<ChatController, 'connectionStatus' | 'hasConnectedOnce'> {
  placement: ConversationRuntimeAccess;
  isLoadingConversation: boolean;
  turnActive: boolean;
}

/**
 * Whether an unavailable computer or an interrupted connection prevents the chat from showing the progress of its
 * running turn.
 */
export interface ChatRuntimeAccess {
  turnHostUnavailable: boolean;
  turnConnectionInterrupted: boolean;
}

/**
 * Determines whether the chat can show the progress of its running turn: the computer or cloud sandbox that runs it
 * must be available, and the connection must not be interrupted.
 */
export function resolveChatRuntimeAccess(facts: ChatRuntimeFacts): ChatRuntimeAccess {
  const { placement, turnActive } = facts;
  const { runtimeAvailability, usesCloudRuntime, usesRemoteExecution } = placement;
  const isOffline = runtimeAvailability.status === 'offline';
  const runsHere = !usesCloudRuntime && !usesRemoteExecution;
  const runsOnOtherComputer = !usesCloudRuntime && usesRemoteExecution;
  const isLocalReconnecting = runsHere && runtimeAvailability.status === 'reconnecting';
  const isHostReconnecting =
    runsOnOtherComputer && placement.collaboratorHostStatus === 'reconnecting';
  const isServiceReconnecting = facts.hasConnectedOnce && facts.connectionStatus !== 'connected';

  const isHostUnavailable = usesRemoteExecution
    ? placement.collaboratorHostSubmissionBlocked
    : !runtimeAvailability.isAvailable;
  const isPlacementKnown = !facts.isLoadingConversation && !placement.isRuntimeTransitioning;
  // While this computer is offline, reports neither an unavailable host nor an interrupted connection, because another
  // message already says that the computer is offline.
  const access: ChatRuntimeAccess = {
    turnHostUnavailable:
      isHostUnavailable && isPlacementKnown && !isOffline && !isLocalReconnecting,
    turnConnectionInterrupted:
      turnActive &&
      !isOffline &&
      (isServiceReconnecting || isLocalReconnecting || isHostReconnecting),
  };
  const { cloudPromptsQueue } = placement;
  return platformCapabilities().runtime.adjustAccess(access, { cloudPromptsQueue });
}
