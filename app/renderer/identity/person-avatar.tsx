import { Avatar, AvatarFallback, AvatarImage, type AvatarProps } from '../kit';
import { authSession } from '../services/session/auth-session';
import { avatarColorStyle, initialsOf } from './avatar-look';

export type PersonAvatarProps = Omit<AvatarProps, 'children'> & {
  /** A name or an e-mail. */
  name: string;
  /** What gives the colour: the e-mail wherever it is known, so that each person has one colour. */
  seed?: string | null;
  /** The picture, shown once it has loaded. */
  src?: string | null;
};

/** For whoever is signed in, where only the name says that it is them. */
export function ownSeedOf(name: string): string | undefined {
  const { user } = authSession.getState();
  return (user?.display_name === name && user.primary_email) || undefined;
}

/** A person's picture or initials; whoever reads the page aloud finds the name beside it. */
export function PersonAvatar({ name, seed, src, style, ...props }: PersonAvatarProps) {
  const colours = avatarColorStyle(seed || ownSeedOf(name) || name);
  return (
    <Avatar aria-hidden="true" style={{ ...colours, ...style }} {...props}>
      {src && <AvatarImage src={src} />}
      <AvatarFallback>{initialsOf(name)}</AvatarFallback>
    </Avatar>
  );
}
