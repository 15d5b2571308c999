import type { HTMLAttributes } from 'react';
import { classNames } from './class-names';

/** A block that holds the place of content still loading; the caller's classes size it. */
export function Skeleton({ className, ...attributes }: HTMLAttributes<HTMLDivElement>) {
  return (
    <div
      data-slot="skeleton"
      aria-hidden="true"
      className={classNames('u-skeleton', className)}
      {...attributes}
    />
  );
}
