import { Avatar, AvatarFallback, AvatarImage, type AvatarProps } from '../kit';
import { authSession } from '../services/session/auth-session';
import { avatarColorStyle, initialsOf } from './avatar-colors-and-initials';

export type PersonAvatarProps = Omit<AvatarProps, 'children'> & {
  /** A name or an email address. */
  name: string;
  /**
   * Determines the avatar's color. Pass the email address if it is known, so that a person has the same color
   * everywhere.
   */
  seed?: string | null;
  /** The URL of the image, which is shown once it has loaded. */
  src?: string | null;
};

/** Returns the signed-in user's email address if `displayName` is this user's name. */
export function getSignedInUserEmailIfNamed(displayName: string): string | undefined {
  const { user } = authSession.getState();
  return (user?.display_name === displayName && user.primary_email) || undefined;
}

/** Shows a person's image or initials. Hidden from screen readers, because the name is shown next to it. */
export function PersonAvatar({ name, seed, src, style, ...props }: PersonAvatarProps) {
  const colors = avatarColorStyle(seed || getSignedInUserEmailIfNamed(name) || name);
  return (
    <Avatar aria-hidden="true" style={{ ...colors, ...style }} {...props}>
      {src && <AvatarImage src={src} />}
      <AvatarFallback>{initialsOf(name)}</AvatarFallback>
    </Avatar>
  );
}
