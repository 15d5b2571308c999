import type { AuthUser } from '../../../shared/channels/auth';
import type { Conversation } from '../../services/cloud/conversations/conversation';

/** The person who hosts a chat. */
export interface ChatHost {
  label: string;
  /** Determines the color of the avatar. */
  seed: string;
  avatarUrl: string | null;
  isViewer: boolean;
}

export function getChatHost(
  { host_profile: host, user_id: userId }: Conversation,
  viewer: AuthUser | null,
): ChatHost {
  const isViewer = Boolean(viewer) && (host?.user_id ?? userId) === viewer?.id;
  if (host) {
    return {
      label: host.display_name || 'Chat host',
      seed: (isViewer && viewer?.primary_email) || host.email || host.user_id || '',
      avatarUrl: host.avatar_url ?? null,
      isViewer,
    };
  }
  if (viewer && isViewer) {
    return {
      label: viewer.display_name || viewer.primary_email || 'You',
      seed: viewer.primary_email || viewer.id,
      avatarUrl: viewer.avatar_url ?? null,
      isViewer,
    };
  }
  return { label: 'Chat host', seed: userId || 'chat-host', avatarUrl: null, isViewer: false };
}
