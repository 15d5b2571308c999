import type { AuthUser } from '../../../shared/channels/auth';
import type { Conversation } from '../../services/cloud/conversations/conversation';

/** The person who hosts a chat. */
export interface ChatHost {
  label: string;
  /** The text that determines the avatar's color. */
  seed: string;
  avatarUrl: string | null;
  isViewer: boolean;
}

/**
 * Returns the name and avatar of a chat's host. If the chat contains no profile of the host, this only works if the
 * host is the signed-in user.
 */
export function getChatHost(
  { host_profile: host, user_id: userId }: Conversation,
  viewer: AuthUser | null,
): ChatHost {
  const hostId = host?.user_id ?? userId;
  const isViewer = viewer !== null && hostId === viewer.id;
  if (host) {
    // The color of the user's own avatar depends on their email address, so that it is the same everywhere.
    const viewerEmail = isViewer ? viewer.primary_email : null;
    return {
      label: host.display_name || 'Chat host',
      seed: viewerEmail || host.email || host.user_id || '',
      avatarUrl: host.avatar_url ?? null,
      isViewer,
    };
  }
  if (isViewer) {
    return {
      label: viewer.display_name || viewer.primary_email || 'You',
      seed: viewer.primary_email || viewer.id,
      avatarUrl: viewer.avatar_url ?? null,
      isViewer,
    };
  }
  return { label: 'Chat host', seed: userId || 'chat-host', avatarUrl: null, isViewer };
}
