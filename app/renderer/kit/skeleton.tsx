import type { HTMLAttributes } from 'react';
import { classNames } from './class-names';

/** A placeholder for a part of the content that is still loading. Its size is set by the caller's classes. */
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
