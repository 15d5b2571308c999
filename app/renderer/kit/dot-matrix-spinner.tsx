import type { CSSProperties } from 'react';
import { type DotMatrixVariant, dotMatrixTimings } from './dot-matrix-timings';

export type DotMatrixSpinnerProps = {
  size?: number;
  color?: string;
  variant?: DotMatrixVariant;
};

/** An animated symbol that shows that something is in progress. */
export function DotMatrixSpinner({ size = 14, color, variant = 'drive' }: DotMatrixSpinnerProps) {
  const { shape, delaysMs } = dotMatrixTimings[variant] ?? dotMatrixTimings.drive;
  // Scales the spinner's cells and the gaps between them with its size. At the default size of 14 px, a cell is 4 px
  // wide and a gap 1.5 px.
  const style = {
    color,
    '--dot-spinner-cell': `${((size * 4) / 14).toFixed(2)}px`,
    '--dot-spinner-gap': `${((size * 1.5) / 14).toFixed(2)}px`,
  } as CSSProperties;
  return (
    <span
      className="dot-spinner"
      data-variant={variant}
      data-shape={shape}
      aria-hidden="true"
      style={style}
    >
      {delaysMs.map((delay, cell) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: cells have no ID, only their position in the grid
          key={cell}
          className="dot-spinner__dot"
          // A dot without a delay isn't part of the animation, so it stays dark.
          data-parked={delay === null || undefined}
        />
      ))}
    </span>
  );
}
