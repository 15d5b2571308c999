export type DotMatrixVariant = 'drive' | 'dots' | 'orbit';

const parked = null;

type Timing = {
  cycleMs: number;
  shape: 'square' | 'circle';
  /** When each cell lights, row by row; a parked one never does. */
  delaysMs: Array<number | typeof parked>;
};

const chevron = [90, 180, 270, 0, 90, 180, 90, 180, 270];

/** After a change, `npm run draw:motion` draws the pictures that the spinner is lit by anew. */
export const dotMatrixTimings: Record<DotMatrixVariant, Timing> = {
  drive: { cycleMs: 650, shape: 'square', delaysMs: chevron },
  dots: { cycleMs: 650, shape: 'circle', delaysMs: chevron },
  orbit: {
    cycleMs: 950,
    shape: 'square',
    delaysMs: [0, 110, 220, 770, parked, 330, 660, 550, 440],
  },
};
