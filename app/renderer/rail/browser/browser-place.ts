import { DRAFT_CHAT } from '../../../features/browser-workspace/contract/browser-workspace';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { ProjectSurface } from '../../services/placement/project-surface';
import type { BrowserPlace } from './browser-workspace-controller';

/** The browser runs on this computer: work on another one of the user's, or on none yet, has none here. */
function hasBrowserHere(surface: ProjectSurface, conversation: Conversation | null): boolean {
  const { location, status } = conversation?.host_runtime ?? {};
  if (location === 'cloud') return true;
  if (conversation?.access_role === 'collaborator') return status === 'connected';
  return !surface.remoteConversationId;
}

/** The chat has no message yet. */
export const isDraft = ({ conversationKey }: BrowserPlace) =>
  conversationKey.startsWith(DRAFT_CHAT);

export function browserPlace(
  surface: ProjectSurface,
  conversationId: string | null,
  conversation: Conversation | null,
): BrowserPlace {
  const { projectId, projectPath, remoteConversationId, scopeKey } = surface;
  return {
    conversationKey: conversationId ?? DRAFT_CHAT + (projectId ?? scopeKey),
    projectId: (hasBrowserHere(surface, conversation) && projectId) || null,
    projectPath: (!remoteConversationId && projectPath) || null,
  };
}
