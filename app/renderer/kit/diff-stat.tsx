/*
 * Draws the numbers of additions and deletions as one labelled image. A count of 0 becomes a
 * non-breaking space, while the label still says "0 deletions".
 */
import { classNames } from './class-names';

export type DiffStatProps = { additions: number; deletions: number; className?: string };

export function DiffStat({ additions, deletions, className }: DiffStatProps) {
  return (
    <span
      role="img"
      aria-label={`${additions} additions, ${deletions} deletions`}
      className={classNames('diff-stat', className)}
    >
      <span className="diff-stat__additions">{additions > 0 ? `+${additions}` : '\u00a0'}</span>
      <span className="diff-stat__deletions">{deletions > 0 ? `-${deletions}` : '\u00a0'}</span>
    </span>
  );
}
