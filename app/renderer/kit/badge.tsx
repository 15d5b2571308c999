/*
 * Renders a span that carries its variant in `data-variant`. The remaining attributes are spread
 * last, so a passed `data-slot` replaces the default one.
 */
import type { HTMLAttributes } from 'react';
import { classNames } from './class-names';

export type BadgeProps = HTMLAttributes<HTMLSpanElement> & {
  variant?: 'secondary' | 'outline' | 'error' | 'warning' | 'count';
};

export function Badge({ variant = 'secondary', className, ...attributes }: BadgeProps) {
  return (
    <span
      data-slot="badge"
      data-variant={variant}
      className={classNames('badge', className)}
      {...attributes}
    />
  );
}
