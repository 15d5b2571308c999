/*
 * Renders a small avatar beside an account label, using a neutral label and "?" when no login is
 * known.
 */
import { Avatar, AvatarFallback, AvatarImage } from '../../kit';

/**
 * Other picture URLs are ignored, leaving the first letter: "ada" gives "A".
 */
const PICTURE = 'data:image/png;base64,';

/** Shows the name and picture of a GitHub account. */
export function GitHubAccountBadge({
  login,
  avatarUrl,
  children,
}: {
  login?: string;
  avatarUrl?: string;
  children?: string;
}) {
  return (
    <p className="setting__account">
      <Avatar size="sm" aria-hidden="true">
        {avatarUrl?.startsWith(PICTURE) && <AvatarImage src={avatarUrl} />}
        <AvatarFallback>{login?.[0]?.toUpperCase() ?? '?'}</AvatarFallback>
      </Avatar>
      {login ? `@${login}` : 'Connected account'}
      {children && <span>{children}</span>}
    </p>
  );
}
