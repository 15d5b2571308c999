import type { Conversation } from '../services/cloud/conversations/conversation';
import { currentDeviceId, currentOriginRuntimeId } from '../services/session/device-identity';
import { runtimeHandoffClient } from './runtime-handoff-client';

/** Returns whether the agent runtime of this application instance runs the conversation. */
export function isLocallyHostedConversation(
  conversation: Conversation | null | undefined,
  conversationId: string | null,
  userId: string | null,
): boolean {
  if (!conversation || conversation.id !== conversationId || conversation.status !== 'active') {
    return false;
  }
  const { access_role, host_runtime: host, runtime_access: access } = conversation;
  const isOwn = conversation.user_id === userId && (!access_role || access_role === 'host');
  const isHostConnected = host?.location === 'local' && host.status === 'connected';
  if (!isOwn || !isHostConnected) return false;

  const deviceId = currentDeviceId();
  const runtimeId = currentOriginRuntimeId();
  const isThisDevice = deviceId !== null && host.device_id === deviceId;
  const isThisInstance = runtimeId !== null && host.runtime_id === runtimeId;
  const mayRunOnDevice = !access || access.placement === 'device';
  // The authority status says where the conversation runs. It is only cached while the conversation is in the cloud or
  // being moved.
  const isInCloudOrMoving = runtimeHandoffClient.getCachedAuthorityStatus(conversation.id) !== null;
  return isThisDevice && isThisInstance && mayRunOnDevice && !isInCloudOrMoving;
}
