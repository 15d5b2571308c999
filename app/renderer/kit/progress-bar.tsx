import type { HTMLAttributes } from 'react';
import { classNames } from './class-names';

export type ProgressBarProps = HTMLAttributes<HTMLDivElement> & {
  /** Says what is in progress. */
  'aria-label': string;
  /** The progress from 0 to 100. Without it, the bar only shows that there is activity. */
  value?: number | null;
};

/** Shows the progress of an operation, or only that it is running if its progress is unknown. */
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
