/*
 * Styles the switch primitive of Radix, and sets `data-size` on both the root and the thumb so
 * that the styles can size each of them.
 */
import { Switch as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { classNames } from './class-names';

export function Switch({
  className,
  size = 'default',
  ...props
}: ComponentProps<typeof Primitive.Root> & { size?: 'default' | 'sm' }) {
  return (
    <Primitive.Root
      data-slot="switch"
      data-size={size}
      className={classNames('switch', className)}
      {...props}
    >
      <Primitive.Thumb data-slot="switch-thumb" data-size={size} className="switch__thumb" />
    </Primitive.Root>
  );
}
