import type { HTMLAttributes } from 'react';
import { classNames } from './class-names';

export type ProgressBarProps = HTMLAttributes<HTMLDivElement> & {
  /** What it is that goes on. */
  'aria-label': string;
  /** From 0 to 100; without it the bar only tells that something goes on. */
  value?: number | null;
};

export function ProgressBar({ value = null, className, ...attributes }: ProgressBarProps) {
  return (
    <div
      data-slot="progress-bar"
      role="progressbar"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={value ?? undefined}
      className={classNames('progress-bar', className)}
      {...attributes}
    >
      <span style={value === null ? undefined : { width: `${value}%` }} />
    </div>
  );
}
