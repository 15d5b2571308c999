/*
 * Draws the host's avatar inside a tooltip with the host's name. The initials are the fallback for
 * as long as `useHostAvatarSource` returns null, that is, while the picture is loading or if there
 * is none.
 */
import { avatarColorStyle, initialsOf } from '../../identity/avatar-colors-and-initials';
import { Avatar, AvatarFallback, AvatarImage, ShortcutTooltip } from '../../kit';
import type { ChatHost } from './chat-host';
import { useHostAvatarSource } from './host-avatar';

/** The avatar of the person who hosts a chat. */
export function ConversationHostAvatar({
  owner,
  onClick,
  ...picture
}: {
  owner: ChatHost;
  conversationId: string;
  hostUserId: string;
  viewerUserId: string;
  onClick?(): void;
}) {
  // `picture` holds the three ids that remain after `owner` and `onClick` are taken out. The hook
  // needs them to request a remote picture.
  const source = useHostAvatarSource({ ...picture, sourceUrl: owner.avatarUrl });
  return (
    <ShortcutTooltip label={owner.label} side="top">
      <Avatar
        size="sm"
        role="img"
        tabIndex={0}
        aria-label={`${owner.label} · Chat host`}
        data-own={owner.isViewer}
        style={avatarColorStyle(owner.seed || owner.label)}
        onClick={onClick}
      >
        {source && <AvatarImage src={source} />}
        <AvatarFallback>{initialsOf(owner.label || 'Host')}</AvatarFallback>
      </Avatar>
    </ShortcutTooltip>
  );
}
