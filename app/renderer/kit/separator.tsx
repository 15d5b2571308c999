import { Separator as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { classNames } from './class-names';

export function Separator({
  className,
  orientation = 'horizontal',
  decorative = true,
  ...props
}: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      data-slot="separator"
      orientation={orientation}
      decorative={decorative}
      // The primitive only drops the role, which leaves an empty element to be announced.
      aria-hidden={decorative || undefined}
      className={classNames('separator', className)}
      {...props}
    />
  );
}
