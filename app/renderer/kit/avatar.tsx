import { Avatar as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { classNames } from './class-names';

export type AvatarProps = ComponentProps<typeof Primitive.Root> & {
  size?: 'sm' | 'default' | 'lg';
};

export function Avatar({ className, size = 'default', ...props }: AvatarProps) {
  return (
    <Primitive.Root
      data-slot="avatar"
      data-size={size}
      className={classNames('avatar', className)}
      {...props}
    />
  );
}

/** The image of an avatar. The fallback is shown while the image is loading, and if it can't be loaded. */
export function AvatarImage({ className, ...props }: ComponentProps<typeof Primitive.Image>) {
  return (
    <Primitive.Image
      data-slot="avatar-image"
      alt=""
      referrerPolicy="no-referrer"
      className={classNames('avatar__image', className)}
      {...props}
    />
  );
}

export function AvatarFallback(props: ComponentProps<typeof Primitive.Fallback>) {
  return <Primitive.Fallback data-slot="avatar-fallback" {...props} />;
}
