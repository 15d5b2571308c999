export type DotMatrixVariant = 'drive' | 'dots' | 'orbit';

const neverLit = null;

type Timing = {
  cycleMs: number;
  shape: 'square' | 'circle';
  delaysMs: Array<number | typeof neverLit>;
};

const chevron = [90, 180, 270, 0, 90, 180, 90, 180, 270];

/** The timings of the animation. After changing them, run `npm run draw:motion` to create its images again. */
export const dotMatrixTimings: Record<DotMatrixVariant, Timing> = {
  drive: { cycleMs: 650, shape: 'square', delaysMs: chevron },
  dots: { cycleMs: 650, shape: 'circle', delaysMs: chevron },
  orbit: {
    cycleMs: 950,
    shape: 'square',
    delaysMs: [0, 110, 220, 770, neverLit, 330, 660, 550, 440],
  },
};
