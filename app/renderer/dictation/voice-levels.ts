/** Recent volume levels, which are shown as bars that move to the left. */

export const BAR_COUNT = 80;
const QUIET = 0.04;
const STEP_MS = 60;

export interface VolumeHistory {
  levels: number[];
  lastMeasuredAt: number | null;
}

export const createSilentVolumeLevels = (): VolumeHistory => ({
  levels: Array.from({ length: BAR_COUNT }, () => QUIET),
  lastMeasuredAt: null,
});

export function measureVolume(frequencies: Uint8Array | null): number {
  if (!frequencies?.length) return QUIET;
  const sum = frequencies.reduce((total, value) => total + value, 0);
  return Math.min(1, (sum / frequencies.length / 255) * 3.2);
}

/** Adds one volume level for each time step that has passed since the last call. */
export function extendVolumeHistory(
  { levels, lastMeasuredAt }: VolumeHistory,
  now: number,
  measureCurrentLevel: () => number,
): VolumeHistory {
  const steps = lastMeasuredAt === null ? 1 : Math.floor((now - lastMeasuredAt) / STEP_MS);
  if (steps < 1) return { levels, lastMeasuredAt };
  const added = Array.from({ length: Math.min(steps, BAR_COUNT) }, measureCurrentLevel);
  return {
    levels: [...levels, ...added].slice(-BAR_COUNT),
    lastMeasuredAt: lastMeasuredAt === null ? now : lastMeasuredAt + steps * STEP_MS,
  };
}

export const getVolumeBarHalfHeight = (level: number): number => 0.5 + level * 9.5;
