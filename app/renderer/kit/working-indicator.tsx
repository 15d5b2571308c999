/*
 * Puts a spinner, a label and the elapsed time into a polite live region; the label is repeated as
 * a data attribute on a span hidden from screen readers.
 */
import { DotMatrixSpinner } from './dot-matrix-spinner';
import type { DotMatrixVariant } from './dot-matrix-timings';
import { useElapsedTime } from './elapsed-time';

export type WorkingIndicatorProps = {
  label?: string;
  /** The start time, in milliseconds since 1970. */
  startedAt?: number;
  variant?: DotMatrixVariant;
};

/** Shows that something is in progress, and for how long. */
export function WorkingIndicator({
  label = 'Working…',
  startedAt,
  variant = 'drive',
}: WorkingIndicatorProps) {
  // While this is empty, as it may be without a start time, the time element is left out.
  const elapsed = useElapsedTime(startedAt, 1000);
  return (
    <div role="status" aria-live="polite" className="working-indicator">
      <DotMatrixSpinner size={14} variant={variant} />
      <span className="working-indicator__label">
        {label}
        <span className="working-indicator__light" data-label={label} aria-hidden="true" />
      </span>
      {elapsed && <span className="working-indicator__time">{elapsed}</span>}
    </div>
  );
}
