import { DRAFT_CHAT_ID_PREFIX } from '../../../features/browser-workspace/contract/browser-workspace';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { ProjectSurface } from '../../services/placement/project-surface';
import type { ChatIdentifiers } from './browser-workspace-controller';

/**
 * Returns whether this computer's built-in browser can show the chat's pages. It can't if the chat works on another
 * computer of the same user, or if the chat's host isn't connected.
 */
function hasBrowserHere(surface: ProjectSurface, conversation: Conversation | null): boolean {
  const { location, status } = conversation?.host_runtime ?? {};
  if (location === 'cloud') return true;
  if (conversation?.access_role === 'collaborator') return status === 'connected';
  return !surface.remoteConversationId;
}

/** Returns whether the chat has no message yet. */
export const isDraft = ({ conversationKey }: ChatIdentifiers) =>
  conversationKey.startsWith(DRAFT_CHAT_ID_PREFIX);

export function identifyChatForBuiltInBrowser(
  projectSurface: ProjectSurface,
  conversationId: string | null,
  conversation: Conversation | null,
): ChatIdentifiers {
  const { projectId, projectPath, remoteConversationId, scopeKey } = projectSurface;
  return {
    conversationKey: conversationId ?? DRAFT_CHAT_ID_PREFIX + (projectId ?? scopeKey),
    projectId: (hasBrowserHere(projectSurface, conversation) && projectId) || null,
    projectPath: (!remoteConversationId && projectPath) || null,
  };
}
