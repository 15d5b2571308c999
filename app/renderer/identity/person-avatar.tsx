import { Avatar, AvatarFallback, AvatarImage, type AvatarProps } from '../kit';
import { avatarColorStyle, initialsOf } from './avatar-look';

export type PersonAvatarProps = Omit<AvatarProps, 'children'> & {
  /** A name or an e-mail. */
  name: string;
  /** What gives the colour where it isn't the name; an e-mail outlasts a change of name. */
  seed?: string;
  /** The picture, shown once it has loaded. */
  src?: string | null;
};

/** A person's picture or initials; whoever reads the page aloud finds the name beside it. */
export function PersonAvatar({ name, seed = name, src, style, ...props }: PersonAvatarProps) {
  return (
    <Avatar aria-hidden="true" style={{ ...avatarColorStyle(seed), ...style }} {...props}>
      {src && <AvatarImage src={src} />}
      <AvatarFallback>{initialsOf(name)}</AvatarFallback>
    </Avatar>
  );
}
