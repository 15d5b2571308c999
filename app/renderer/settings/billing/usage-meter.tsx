/*
 * Draws one allowance as a label, a bar and a reset text. The bar shows what is left, not what is
 * used, so 30% used fills it to 70.
 */
import { ProgressBar } from '../../kit';
import { remainingPercent, usageResetText } from './usage-texts';

/** Shows the remaining part of an allowance, and when the allowance is reset. */
export function UsageMeter({
  label,
  usedPercent,
  resetAt,
}: {
  label: string;
  usedPercent: number;
  /**
   * If this is missing, there is no tooltip with the exact time, and the text below the bar
   * depends on the usage alone.
   */
  resetAt?: string | null;
}) {
  const remaining = remainingPercent(usedPercent);
  return (
    <div className="usage-meter">
      <p>
        <strong>{label}</strong>
        {remaining}% remaining
      </p>
      <ProgressBar aria-label={`${label}: ${remaining}% remaining`} value={remaining} />
      <small title={resetAt ? new Date(resetAt).toLocaleString() : undefined}>
        {usageResetText(resetAt, usedPercent)}
      </small>
    </div>
  );
}
