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
  const deviceId = currentDeviceId();
  const runtime = currentOriginRuntimeId();
  return (
    isOwn &&
    host?.location === 'local' &&
    host.status === 'connected' &&
    deviceId !== null &&
    host.device_id === deviceId &&
    runtime !== null &&
    host.runtime_id === runtime &&
    (!access || access.placement === 'device') &&
    runtimeHandoffClient.getCachedAuthorityStatus(conversation.id) === null
  );
}
