import type { CSSProperties } from 'react';

export type DotMatrixVariant = 'drive' | 'dots' | 'orbit';

const parked = null;

type Timing = {
  cycleMs: number;
  shape: 'square' | 'circle';
  /** When each cell lights, row by row; a parked one never does. */
  delaysMs: Array<number | typeof parked>;
};

const chevron = [90, 180, 270, 0, 90, 180, 90, 180, 270];

export const dotMatrixTimings: Record<DotMatrixVariant, Timing> = {
  drive: { cycleMs: 650, shape: 'square', delaysMs: chevron },
  dots: { cycleMs: 650, shape: 'circle', delaysMs: chevron },
  orbit: {
    cycleMs: 950,
    shape: 'square',
    delaysMs: [0, 110, 220, 770, parked, 330, 660, 550, 440],
  },
};

export type DotMatrixSpinnerProps = {
  size?: number;
  color?: string;
  variant?: DotMatrixVariant;
};

/** The interface's mark of activity. The text beside it says what is under way. */
export function DotMatrixSpinner({ size = 14, color, variant = 'drive' }: DotMatrixSpinnerProps) {
  const { cycleMs, shape, delaysMs } = dotMatrixTimings[variant] ?? dotMatrixTimings.drive;
  const style = {
    color,
    '--dot-spinner-cell': `${((size * 4) / 14).toFixed(2)}px`,
    '--dot-spinner-gap': `${((size * 1.5) / 14).toFixed(2)}px`,
  } as CSSProperties;
  return (
    <span className="dot-spinner" data-shape={shape} aria-hidden="true" style={style}>
      {delaysMs.map((delay, cell) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: a cell is its place in the grid
          key={cell}
          className="dot-spinner__dot"
          data-parked={delay === parked || undefined}
          style={
            delay === parked
              ? undefined
              : { animationDuration: `${cycleMs}ms`, animationDelay: `${delay}ms` }
          }
        />
      ))}
    </span>
  );
}
