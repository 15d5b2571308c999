import type { Conversation } from '../cloud/conversations/conversation';
import { currentDeviceId, currentOriginRuntimeId } from '../session/device-identity';

/**
 * Whether a chat's agents work on this computer (`local`), on another one or in the cloud (`remote`), or are being
 * moved (`transition`).
 */
export type Placement =
  { kind: 'local' } | { kind: 'remote'; canSubmit: boolean } | { kind: 'transition' };

type MaybeConversation = Conversation | null | undefined;

/** Returns whether a chat's agents work on another computer or in the cloud. */
function worksElsewhere({ access_role, host_runtime: host }: Conversation): boolean {
  if (access_role === 'collaborator') return true;
  if (!host) return false;
  const deviceId = currentDeviceId();
  const isOtherDevice = Boolean(host.device_id) && host.device_id !== deviceId;
  if (host.location === 'cloud' || isOtherDevice) return true;

  const runtimeId = currentOriginRuntimeId();
  const isOtherRuntime =
    Boolean(runtimeId) && Boolean(host.runtime_id) && host.runtime_id !== runtimeId;
  if (!isOtherRuntime) return false;
  // If the chat's previous runtime was on this computer and is now disconnected, the current runtime has replaced it.
  // The chat then still runs here.
  const isDisconnected = host.status === 'offline' || host.status === 'unknown';
  const isPreviousRuntime = deviceId !== null && host.device_id === deviceId && isDisconnected;
  return !isPreviousRuntime;
}

/** Returns the chat's ID if its agents work on another computer or in the cloud, otherwise null. */
export function remoteHostConversationId(conversation: MaybeConversation): string | null {
  return conversation && worksElsewhere(conversation) ? conversation.id : null;
}

export function isCollaboratorConversation(
  conversation: MaybeConversation,
  userId: string | null,
): boolean {
  if (!conversation) return false;
  if (conversation.access_role) return conversation.access_role === 'collaborator';
  const { is_shared, user_id: ownerId } = conversation;
  return is_shared === true && Boolean(ownerId && userId) && ownerId !== userId;
}

export const isRemoteOrCollaboratorConversation = (
  conversation: MaybeConversation,
  userId: string | null,
): boolean =>
  isCollaboratorConversation(conversation, userId) ||
  remoteHostConversationId(conversation) !== null;

export function conversationPlacement(
  conversation: MaybeConversation,
  userId: string | null,
): Placement {
  const access = conversation?.runtime_access;
  if (access?.placement === 'transitioning') return { kind: 'transition' };
  if (access?.placement === 'cloud' || isRemoteOrCollaboratorConversation(conversation, userId)) {
    return { kind: 'remote', canSubmit: access?.can_submit === true };
  }
  return { kind: 'local' };
}

export interface RunningTurn {
  conversationOwnerId: string | null | undefined;
  accessRole: string | null | undefined;
  hostRuntimeId: string | null | undefined;
  accountId: string | null | undefined;
  localSessionId: string | null | undefined;
}

/** Returns whether this computer's agent runtime can stop the turn. */
export function canCancelThroughLocalRuntime(turn: RunningTurn): boolean {
  const { conversationOwnerId, accessRole, hostRuntimeId, accountId, localSessionId } = turn;
  if (!accountId || !localSessionId || hostRuntimeId !== localSessionId) return false;
  return accessRole ? accessRole === 'host' : conversationOwnerId === accountId;
}

/** Returns the folder in which the chat's agents work. The folder may be on another computer. */
export function conversationWorkspacePath(
  conversation: MaybeConversation,
  project: { path?: string | null } | null | undefined,
): string | null {
  const hostPath = conversation?.host_runtime?.workspace_path;
  if (hostPath) return hostPath;
  const metadata = conversation?.metadata;
  const git = metadata && Object.hasOwn(metadata, 'git') ? metadata.git : null;
  const { resolved_project_path, worktree_path, repo_root } = (git ?? {}) as {
    [field: string]: unknown;
  };
  const gitFolder = [resolved_project_path, worktree_path, repo_root].find(
    (path): path is string => typeof path === 'string' && path.trim() !== '',
  );
  return gitFolder ?? project?.path ?? null;
}
