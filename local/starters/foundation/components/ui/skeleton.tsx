/*
 * Draws a pulsing block as a placeholder; its size has to come from className or its children.
 */
import type { ComponentProps } from 'react';
import { cn } from '../../lib/utils';

function Skeleton({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="skeleton"
      className={cn('animate-pulse rounded-md bg-foreground/10', className)}
      {...props}
    />
  );
}

export { Skeleton };
