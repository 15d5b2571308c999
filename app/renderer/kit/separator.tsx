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
      // Hides a decorative separator from screen readers. The library removes its role, but doesn't hide it.
      aria-hidden={decorative || undefined}
      className={classNames('separator', className)}
      {...props}
    />
  );
}
