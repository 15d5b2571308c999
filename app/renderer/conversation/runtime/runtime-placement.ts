import type { RuntimeHandoffView } from '../../handoff/runtime-handoff-view';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import {
  isCollaboratorConversation,
  isRemoteOrCollaboratorConversation,
} from '../../services/placement/conversation-placement';
import { platformCapabilities } from '../../services/session/platform-capabilities';

/** The place where a conversation runs, and whether prompts can be sent there. */
export interface AgentRuntimeStatus {
  isCollaboratorConversation: boolean;
  /** Whether the agent works on another computer, possibly on that of another person. */
  usesRemoteExecution: boolean;
  usesCloudRuntime: boolean;
  isRuntimeTransitioning: boolean;
  cloudLifecycleTransitioning: boolean;
  cloudConnectionUnknown: boolean;
  cloudComposerBlocked: boolean;
  cloudPromptsQueue: boolean;
  /** The connection state of the computer on which the conversation runs. Null if it runs on this computer. */
  collaboratorHostStatus: string | null;
  collaboratorHostSubmissionBlocked: boolean;
  workspacePending: boolean;
  workspaceFailed: boolean;
  /** What the user can do if the agent is unavailable: "wake", "retry_workspace" or "refresh_host". */
  runtimeActions: readonly string[];
  runtimeBlockReason: string | null;
}

/** Determines where a conversation runs, and whether prompts can be sent there. */
export function getAgentRuntimeStatus(
  conversation: Conversation | null,
  viewerId: string | null,
  { cloudRuntimeState }: Pick<RuntimeHandoffView, 'cloudRuntimeState'>,
  isProvisioningWorkspace: boolean,
): AgentRuntimeStatus {
  const access = conversation?.runtime_access;
  const host = conversation?.host_runtime;
  const isCollaborator = isCollaboratorConversation(conversation, viewerId);
  const isRemote = isRemoteOrCollaboratorConversation(conversation, viewerId);
  const isTransitioning = access?.placement === 'transitioning';
  // A conversation that is being moved counts as running in the cloud if its current host is there.
  const isCloud = access?.placement === 'cloud' || (isTransitioning && host?.location === 'cloud');
  const isBlocked = access?.can_submit !== true;
  const blockReason = access?.block_reason ?? null;
  // The host must prepare a workspace before the chat can run. If it isn't doing that now, the preparation has failed.
  const needsWorkspace = isRemote && blockReason === 'workspace_binding_required';
  return {
    isCollaboratorConversation: isCollaborator,
    usesRemoteExecution: isRemote,
    usesCloudRuntime: isCloud,
    isRuntimeTransitioning: isTransitioning,
    cloudLifecycleTransitioning: cloudRuntimeState === 'waking' || cloudRuntimeState === 'stopping',
    cloudConnectionUnknown: isCloud && blockReason === 'runtime_unknown',
    cloudComposerBlocked: isCloud && isBlocked,
    cloudPromptsQueue: platformCapabilities().runtime.promptsQueueInCloud({
      origin: conversation?.origin,
      isCollaborator,
      hostLocation: host?.location,
    }),
    collaboratorHostStatus: isRemote ? ((access && host?.status) ?? 'unknown') : null,
    collaboratorHostSubmissionBlocked: isRemote && isBlocked,
    workspacePending: needsWorkspace && isProvisioningWorkspace,
    workspaceFailed: needsWorkspace && !isProvisioningWorkspace,
    runtimeActions: access?.available_actions ?? [],
    runtimeBlockReason: blockReason,
  };
}
